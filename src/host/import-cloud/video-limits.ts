import type { VideoLimits } from '../../shared/bridge/import-cloud';

export const IC_VIDEO_LIMITS: VideoLimits = { warn: 150 * 1024 * 1024, max: 500 * 1024 * 1024 };

/** Whether a phone can play a clip of so many bytes. */
export function _icVideoVerdict(bytes: number): 'ok' | 'warn' | 'too-big' {
  if (bytes > IC_VIDEO_LIMITS.max) return 'too-big';
  return bytes >= IC_VIDEO_LIMITS.warn ? 'warn' : 'ok';
}
