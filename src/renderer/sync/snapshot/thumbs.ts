// Small pictures that travel inside a record. The host makes each of them once for as long as the page lives.

import type { ThumbOptions } from '../../../shared/bridge/photos';

/** By size and then by source, which can be a whole picture. What failed once isn't tried again. */
const _thumbCache = new Map<string, Map<string, Promise<string | null>>>();

/** A JPEG data URL of a stored photo or of a data URL; null when there is none to be had. */
export function _thumbFor(
  source: string,
  { max = 600, quality = 70 }: ThumbOptions = {},
): Promise<string | null> {
  if (!source) return Promise.resolve(null);
  const size = `${max}x${quality}`;
  const made = _thumbCache.get(size) ?? new Map<string, Promise<string | null>>();
  _thumbCache.set(size, made);
  const thumb = made.get(source) ?? make(source, { max, quality });
  made.set(source, thumb);
  return thumb;
}

async function make(source: string, options: ThumbOptions): Promise<string | null> {
  const answer = await kinhaven.photos.thumb(source, options).catch(() => null);
  return answer?.ok ? answer.dataUrl : null;
}
