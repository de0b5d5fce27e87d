// The preview and the tile under which a photo or clip shows on the phones.

import { PROXY, TILE } from '../../shared/media-objects';
import type { Pictures } from '../archive/pictures';
import { _jpegOf } from '../relay/media/upload';

/** Those that are still to land. Reading a large photo takes longest, so it is read once. */
export function smallerPictures(
  pictures: Pick<Pictures, 'decodeImage'>,
  path: string,
  { px, tile }: { px?: boolean; tile?: boolean },
) {
  const preview = px ? undefined : _jpegOf(pictures, path, PROXY);
  const cutTile = async () => _jpegOf(pictures, (await preview) ?? path, TILE);
  return { px: preview, tile: tile ? undefined : cutTile() };
}
