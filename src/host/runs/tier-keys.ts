import { mediaKey } from '../../shared/media-objects';

/** Under which key each of a photo's or clip's media lies on the relay. */
export const tierKeys = {
  orig: (id: string) => id,
  px: mediaKey.proxy,
  tile: mediaKey.tile,
  ov: mediaKey.overlay,
};
