// The newsletter that a parent is working on. It lasts as long as the page does.

import type { Moment, NewsletterItem } from '../../shared/document';
import { isDeleted } from '../../shared/leaving';
import { kidById } from '../core/basics';
import { keepShown, letGo } from '../core/records/loose-files';
import { mediaUrl } from '../core/media-url';
import { _photoSrc } from '../core/outbox';
import { state } from '../core/state';
import { isPicture } from '../moments/picture';
import { readable } from '../photo-editor/canvas';
import type { Issue, IssueItem } from './issue';
import { itemsThatMayGo } from './may-go';
import { renderNewsletterHTML } from './page';

export interface DraftItem extends IssueItem {
  text: string;
  when: Date;
  /** Blank for a photo that is read from its place among `files` when it goes out: forty take a second, and 200 MB. */
  imgs: string[];
  files: string[];
}

export interface DraftMeta extends Omit<Issue, 'items'> {
  month: string;
  y: number;
  /** From 0. */
  m: number;
  /** Whose moments it was made from: a child's id, or `all`. */
  child: string;
}

export let _nlItems: DraftItem[] | null = null;
export let _nlMeta: DraftMeta | null = null;

export function takeDraft(items: DraftItem[], meta: DraftMeta): void {
  const before = shownFiles();
  _nlItems = items;
  _nlMeta = meta;
  void letGo(before);
}

/** A moment that was deleted since doesn't show, and its photo leaves the archive. */
function isLeft({ id }: DraftItem): boolean {
  return !id || !isDeleted(id, state.config);
}

export function isInDraft({ id }: Pick<Moment, 'id'>): boolean {
  return !!_nlItems?.some((item) => item.id === id);
}

function shownFiles(): string[] {
  return _nlItems?.filter(isLeft).flatMap(({ files }) => files) ?? [];
}

keepShown(shownFiles);

/** The draft as it is now. What a parent changes while it is on its way belongs to the next one. */
export function draftIssue(): Issue | null {
  if (!_nlItems || !_nlMeta) return null;
  return {
    ..._nlMeta,
    items: _nlItems.map((item) => ({ ...named(item), imgs: [...item.imgs], files: [...item.files] })),
  };
}

/** Until the newsletter goes out, a child has the name in it that the family gives it now. */
export function named(item: DraftItem): DraftItem {
  return { ...item, kid: kidById(item.kidId)?.name || (item.kid ?? '') };
}

/** While an issue is on its way its photos stay, whatever a parent takes off the sheet. */
export async function keepingPhotos({ items }: Issue, send: () => Promise<void>): Promise<void> {
  const release = keepShown(() => items.flatMap(({ files = [] }) => files));
  await send().finally(release);
}

/**
 * The finished page as this computer shows and prints it, with what may go to the relatives. Its photos stay where they lie:
 * written into the page, forty of them would take it half a minute.
 */
export function nlSyncHtml(): string {
  if (!_nlItems || !_nlMeta) return '';
  const going = itemsThatMayGo(_nlItems);
  const items = going.map((item) => ({ ...named(item), imgs: item.imgs.map((_, i) => addressOf(item, i)) }));
  return renderNewsletterHTML({ ..._nlMeta, items });
}

export function addressOf({ imgs, files }: DraftItem, photo: number): string {
  const file = files[photo] ?? '';
  return SHOWN.test(file) ? mediaUrl(file) : (imgs[photo] ?? '');
}

/** Files that this window shows, mail programs too, and the host can make smaller. */
const SHOWN = /\.(jpe?g|jfif|png|gif|webp|avif)$/i;

export async function itemOf(moment: Moment): Promise<DraftItem> {
  const { id, kidId = null, ts, text = '' } = moment;
  const kid = kidById(kidId)?.name || 'Family';
  return withPhotos({ id, kidId, kid, when: new Date(ts ?? ''), text }, [_photoSrc(moment.photo)]);
}

/** A block that no moment stands behind. */
export function addedBlock(files: readonly string[]): Promise<DraftItem> {
  return withPhotos({ kid: 'Family', when: new Date(), text: '' }, files);
}

/** With the photos that lie there. One that this computer can't read is left out. */
export async function withPhotos(
  item: NewsletterItem & Pick<DraftItem, 'text' | 'when'>,
  places: readonly string[],
): Promise<DraftItem> {
  const read: { photo: string; place: string }[] = [];
  for (const place of places) {
    if (!isPicture(place)) continue;
    const isShown = SHOWN.test(place) && !place.startsWith('data:');
    const photo = isShown ? '' : await photoAt(place);
    if (photo || (isShown && (await kinhaven.photos.isThere(place)))) read.push({ photo, place });
  }
  const imgs = read.map(({ photo }) => photo);
  const files = read.map(({ place }) => (place.startsWith('data:') ? '' : place));
  return { ...item, img: imgs[0] ?? '', imgs, files };
}

/** What mail programs and browsers show. */
const COMMON = /^data:image\/(jpeg|png|gif|webp|avif|bmp);/;

async function photoAt(place: string): Promise<string> {
  const photo = await readable(place).catch(() => '');
  if (!photo || COMMON.test(photo)) return photo;
  // Of a phone's own format; some computers can turn it into a JPEG.
  const jpeg = await kinhaven.photos.thumb(place, { max: 1400, quality: 82 }).catch(() => null);
  return jpeg?.ok ? jpeg.dataUrl : photo;
}
