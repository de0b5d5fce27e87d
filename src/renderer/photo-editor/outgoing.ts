// Photos on their way out of this computer, as data URLs.

import type { ThumbOptions } from '../../shared/bridge/photos';
import type { EmailPayload } from '../../shared/bridge/relay-rail';
import { fewAtOnce } from '../core/few-at-once';
import { _peBakeFromImg, _shrinkDataUrl, readPicture } from './canvas';
import { _peDefaults } from './params';

type Attachment = NonNullable<EmailPayload['attachments']>[number];

/** What an edited photo is shrunk to, and any other that would be too much for the relay. */
const LONGEST_SIDE = 1400;
/** In characters of a data URL: some three megabytes of photo. */
const LARGE = 4_000_000;
/** On the page of a newsletter that is kept. The phones show it, and every start of the app reads all of them. */
export const SHOWN = { max: 500 };
/** In bytes. The relay takes no more than 30 MB at once, written out, and few mail programs as much. */
const ALL_TOGETHER = 20_000_000;

/**
 * The photos as they are, or each made smaller where all of them are too much for one mail or page. `places` says where
 * they lie in the archive, as far as they do.
 */
export async function fitTogether(
  photos: readonly string[],
  places: readonly string[] = [],
): Promise<readonly string[]> {
  const size = photos.reduce((bytes, { length }) => bytes + length * 0.75, 0);
  if (size <= ALL_TOGETHER) return photos;
  return fewAtOnce(photos, (photo, i) => smaller(photo, { max: LONGEST_SIDE }, places[i]));
}

/**
 * The photo, read at its place if it has one, with at most so many pixels. The host draws it: the page would stand still over
 * a month of photos.
 */
export async function smaller(photo: string, size: ThumbOptions, place = ''): Promise<string> {
  const source = place || photo;
  if (!source) return '';
  const small = await kinhaven.photos.thumb(source, { quality: 82, ...size }).catch(() => null);
  return small?.ok && (!photo || small.dataUrl.length < photo.length) ? small.dataUrl : photo;
}

export async function shrunk(dataUrl: string): Promise<string> {
  const small = dataUrl && (await _shrinkDataUrl(dataUrl, LONGEST_SIDE));
  if (small.length <= LARGE) return small;
  // Few pixels can be many megabytes too, in a format that saves none.
  const picture = await readPicture(small);
  return picture ? _peBakeFromImg(picture, _peDefaults()) : small;
}

/** One that travels inside a record must not stop the sync behind it; an ordinary one stays as it is. */
export async function smallEnough(dataUrl: string): Promise<string> {
  return dataUrl.length > LARGE ? shrunk(dataUrl) : dataUrl;
}

/** A photo as what is attached to a mail, where the markup names it by its `contentId`; null for anything else. */
export function attachmentOf(photo: string, name: string, contentId: string): Attachment | null {
  const [, type, content] = /^data:image\/([\w.+-]+);base64,([^"]*)$/.exec(photo) ?? [];
  if (!type || !content) return null;
  return { filename: `${name}.${type === 'jpeg' ? 'jpg' : type}`, content, contentId };
}
