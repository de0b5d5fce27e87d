// Photos on their way out of this computer, as data URLs.

import type { EmailPayload } from '../../shared/bridge/relay-rail';
import { _peBakeFromImg, _shrinkDataUrl, readPicture } from './canvas';
import { _peDefaults } from './params';

type Attachment = NonNullable<EmailPayload['attachments']>[number];

/** What an edited photo is shrunk to, and any other that would be too much for the relay. */
const LONGEST_SIDE = 1400;
/** In characters of a data URL: some three megabytes of photo. */
const LARGE = 4_000_000;
/** In bytes. The relay takes no more than 30 MB at once, written out, and few mail programs as much. */
const ALL_TOGETHER = 20_000_000;

/** The photos as they are, or each made smaller where all of them are too much for one mail or page. */
export async function fitTogether(photos: readonly string[]): Promise<readonly string[]> {
  const size = photos.reduce((bytes, { length }) => bytes + length * 0.75, 0);
  if (size <= ALL_TOGETHER) return photos;
  const small: string[] = [];
  // One after the other: while it is drawn, each takes some fifty megabytes.
  for (const photo of photos) small.push(await shrunk(photo));
  return small;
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
