// Photos on their way out of this computer, as data URLs. What leaves the family is drawn anew: the file of a phone tells
// where it was taken.

import type { ThumbOptions } from '../../shared/bridge/photos';
import type { EmailPayload } from '../../shared/bridge/relay-rail';
import { fewAtOnce } from '../core/few-at-once';
import { _peBakeFromImg, _shrinkDataUrl, readable, readPicture } from './canvas';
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
/** No JPEG is larger. */
const OWN_SIZE: ThumbOptions = { max: 65_500 };
const GIF = /^data:[^,]*;base64,R0lGOD/;
/** How the parts of a GIF begin that show something. All others may say where its photo was taken. */
const SHOWING = [',', '!\xf9', '!\xff\x0bNETSCAPE2.0', '!\xff\x0bANIMEXTS1.0'];

/**
 * The photos as strangers get them, each in its own size, or smaller where all of them are too much for one mail or page.
 * `places` says where they lie in the archive, as far as they do. Blank for what this computer can't draw.
 */
export async function drawnTogether(
  photos: readonly string[],
  places: readonly string[] = [],
): Promise<readonly string[]> {
  let size = 0;
  const whole = await fewAtOnce(photos, async (photo, i) => {
    if (size > ALL_TOGETHER) return '';
    const moving = await gifOf(photo, places[i]);
    const drawn = moving || (await drawnAnew(photo, OWN_SIZE, places[i]));
    size += drawn.length * 0.75;
    return drawn;
  });
  if (size <= ALL_TOGETHER) return whole;
  return fewAtOnce(photos, (photo, i) => drawnAnew(photo, { max: LONGEST_SIDE }, places[i]));
}

/** One photo for strangers. Rejects when it isn't there any more: nobody would miss it in time. */
export async function drawnAnew(photo: string, size: ThumbOptions, place = ''): Promise<string> {
  const drawn = (await drawnByHost(place, size)) || (await drawnByHost(photo, size));
  if (!drawn && !photo && place && !(await kinhaven.photos.isThere(place)))
    throw new Error('One of the photos has been changed or deleted since. Generate the newsletter again.');
  return drawn;
}

/** Behind other words, what is said of photos that came out blank. */
export function undrawnWords(drawn: readonly string[]): string {
  const count = drawn.filter((photo) => !photo).length;
  if (!count) return '';
  return ` · ${count} ${count === 1 ? 'photo' : 'photos'} left out: this computer can’t show ${count === 1 ? 'it' : 'them'}`;
}

/** It may move, and so it stays as it is, but for what a program has written into it of the photo that it was made from. */
async function gifOf(photo: string, place = ''): Promise<string> {
  const file = photo || (/\.gif$/i.test(place) && (await readable(place).catch(() => ''))) || '';
  if (!GIF.test(file)) return '';
  try {
    return withoutNotes(file);
  } catch {
    // Not written as it should be: it is drawn.
    return '';
  }
}

/** Its colours, its pictures, how long each stays and how often all of them come again. */
function withoutNotes(gif: string): string {
  const content = gif.indexOf(',') + 1;
  const bytes = atob(gif.slice(content));
  const colours = (flags: number) => (bytes.charCodeAt(flags) & 128 ? 6 << (bytes.charCodeAt(flags) & 7) : 0);
  let from = 13 + colours(10);
  let kept = bytes.slice(0, from);
  while (/[!,]/.test(bytes.charAt(from))) {
    let end = from + (bytes[from] === ',' ? 11 + colours(from + 9) : 2);
    // Blocks, each behind its length, up to an empty one.
    while (bytes.charCodeAt(end)) end += bytes.charCodeAt(end) + 1;
    const part = bytes.slice(from, end + 1);
    if (SHOWING.some((start) => part.startsWith(start))) kept += part;
    from = end + 1;
  }
  if (from < bytes.length && bytes[from] !== ';') throw new Error('Here a part of it should begin.');
  return `${gif.slice(0, content)}${btoa(`${kept};`)}`;
}

/**
 * For the family itself: the photo, read at its place if it has one, with at most so many pixels, or as it is where that
 * saves nothing.
 */
export async function smaller(photo: string, size: ThumbOptions, place = ''): Promise<string> {
  const small = await drawnByHost(place || photo, size);
  return small && (!photo || small.length < photo.length) ? small : photo;
}

/** The page would stand still over a month of photos. */
async function drawnByHost(source: string, size: ThumbOptions): Promise<string> {
  const drawn = source && (await kinhaven.photos.thumb(source, { quality: 82, ...size }).catch(() => null));
  return drawn && drawn.ok ? drawn.dataUrl : '';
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
