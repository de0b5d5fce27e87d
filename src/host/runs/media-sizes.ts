// How large what a run sends is, and may be.

import type { VideoLimits } from '../../shared/bridge/import-cloud';

/** What preview and tile take, as a share of the original. */
export const IC_TIER_EST = 0.08;
/** The same for a clip whose still can't be measured. */
export const IC_VIDEO_FLOOR_EST = 512 * 1024;

export const IC_VIDEO_LIMITS: VideoLimits = { warn: 150 * 1024 * 1024, max: 500 * 1024 * 1024 };

/** Whether a phone can play a clip of so many bytes. */
export function _icVideoVerdict(bytes: number): 'ok' | 'warn' | 'too-big' {
  if (bytes > IC_VIDEO_LIMITS.max) return 'too-big';
  return bytes >= IC_VIDEO_LIMITS.warn ? 'warn' : 'ok';
}
