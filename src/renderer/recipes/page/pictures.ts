// The pictures of a page that leaves this computer: nobody else can open its files, and mail programs drop what is written
// into the markup.

import type { EmailPayload } from '../../../shared/bridge/relay-rail';
import type { RecipeItem } from '../../../shared/document';
import { mediaUrl } from '../../core/media-url';
import { _photoSrc } from '../../core/outbox';
import { _peBakeFromImg, _shrinkDataUrl, readable, readPicture } from '../../photo-editor/canvas';
import { attachmentOf, drawnTogether } from '../../photo-editor/outgoing';
import { _peDefaults } from '../../photo-editor/params';

/** Three times what a mail shows, for the finest screens. */
const MAIL_SIDE = 1014;

type Attachments = NonNullable<EmailPayload['attachments']>;

/** A recipe's photo as an address that a page can show; blank without one. */
export function _recipeImg(photo: RecipeItem['photo']): string {
  return mediaUrl(_photoSrc(photo));
}

/** The photo itself; blank without one, or when this computer can't read it. */
export async function _recipePhotoDataUrlDesk({ photo }: RecipeItem): Promise<string> {
  const source = _recipeImg(photo);
  return source && readable(source).catch(() => '');
}

/** The recipes with their photos in them, as strangers get them. One that can't be read is left out, and never sent as a broken picture. */
export async function _recipeInlinePhotosDesk(items: readonly RecipeItem[]): Promise<RecipeItem[]> {
  const photos = await drawnTogether(await Promise.all(items.map(_recipePhotoDataUrlDesk)));
  return items.map((item, i) => ({ ...item, photo: photos[i]! }));
}

/** What must show of a photo where there is no room for all of it, in percent. Another device may have written anything. */
export function focusOf({ photoPos }: RecipeItem): { x: number; y: number } {
  const percent = (part: unknown): number =>
    typeof part === 'number' && part >= 0 && part <= 100 ? part : 50;
  return { x: percent(photoPos?.x), y: percent(photoPos?.y) };
}

/**
 * The photo of a mail, which is a square there: some mail programs squeeze into it what has another shape, and none needs
 * more pixels than that.
 */
export async function squared(item: RecipeItem): Promise<string> {
  const photo = _recipeImg(item.photo);
  const picture = photo && (await readPicture(photo));
  if (!picture) return photo;
  const { naturalWidth: wide, naturalHeight: high } = picture;
  const [w, h] = [Math.min(1, high / wide), Math.min(1, wide / high)];
  const { x, y } = focusOf(item);
  const crop = { x: ((1 - w) * x) / 100, y: ((1 - h) * y) / 100, w, h };
  return _shrinkDataUrl(_peBakeFromImg(picture, { ..._peDefaults(), crop }), MAIL_SIDE);
}

/** Each picture in a mail's markup becomes an attachment that the markup names. */
export function _recipeHtmlToCidDesk(html: string): { html: string; attachments: Attachments } {
  const attachments: Attachments = [];
  const named = html.replace(/(\ssrc=")(data:image\/[^"]*)"/g, (whole, start: string, photo: string) => {
    const count = attachments.length;
    const attachment = attachmentOf(photo, `photo${count + 1}`, `rcimg${count}`);
    if (!attachment) return whole;
    attachments.push(attachment);
    return `${start}cid:${attachment.contentId}"`;
  });
  return { html: named, attachments };
}
