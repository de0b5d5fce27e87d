// The words that somebody wrote over a memory become its caption.

import { _tidyOverlayCaption } from '../../imports/captions';
import type { Ocr } from '../../documents/ocr';
import type { Passing } from '../tools/pass-tools';
import type { SnapItem, SnapRun } from '../tools/records';
import type { JobTimings } from './timings';

/** Reads pictures in the order in which they are asked for, one at a time. */
export function oneAtATime({ _ocrImage }: Pick<Ocr, '_ocrImage'>): Passing['_srOcr'] {
  let last: Promise<unknown> = Promise.resolve();
  return (picture, name) => {
    const reading = last.then(() => _ocrImage(picture, name));
    last = reading.catch(() => undefined);
    return reading;
  };
}

/** Reads a caption once for all; one that can't be read is empty. */
export async function readCaption(
  { _srOcr, _srWrite }: Pick<Passing, '_srOcr' | '_srWrite'>,
  run: SnapRun,
  { i, snapId, cap }: SnapItem,
  overlay: () => Uint8Array | Promise<Uint8Array>,
  timings?: JobTimings,
): Promise<void> {
  if (cap !== undefined) return;
  const from = performance.now();
  const read = await _srOcr(await overlay(), `${snapId || 'overlay'}-overlay.png`);
  if (timings) timings.ocr = performance.now() - from;
  const p = read.ok ? { cap: _tidyOverlayCaption(read.text) } : { cap: '', capFail: read.reason || 'unread' };
  _srWrite(run, { i, p });
}
