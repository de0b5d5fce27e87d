// The photo in the recipe form. The recipe gets it when the form is saved.

import { $, toast } from '../core/basics';
import { call } from '../core/hooks';
import { takeIn } from '../core/records/loose-files';
import { html, render } from '../core/markup';
import { pictureOf } from '../moments/picture';
import { readPicture } from '../photo-editor/canvas';
import { shrunk, smallEnough } from '../photo-editor/outgoing';
import { _recipeImg } from './page/pictures';

/** Blank without one. */
export let _rcDeskPhoto = '';

let picking: Promise<void> | undefined;

/** Saved at once after a photo was picked, the recipe still gets it. */
export async function photoPicked(): Promise<void> {
  await picking;
}

export function holdPhoto(photo: string): void {
  _rcDeskPhoto = photo;
  drawPhoto();
}

export function drawPhoto(): void {
  const photo = _rcDeskPhoto;
  const shown = photo && pictureOf(photo, '');
  render($('rcdPhotoPrev'), html`${picking ? html`<span class="spinner"></span>` : shown}`);
  const [choose, edit] = [$('rcdPickBtn'), $('rcdEditBtn')];
  if (choose) choose.textContent = photo ? '📷 Change photo' : '📷 Add photo';
  if (edit) edit.hidden = !photo || !!picking;
}

export function rcdPickPhoto(): Promise<void> {
  picking ??= pick().finally(() => {
    picking = undefined;
    drawPhoto();
  });
  drawPhoto();
  return picking;
}

async function pick(): Promise<void> {
  const form = $('rcdPhotoPrev');
  try {
    // The recipe holds the picture itself, so that the archive needn't keep it.
    await takeIn(kinhaven.photos.pickAndImport(), async (picked) => {
      if (!picked.ok && 'canceled' in picked) return;
      const path = picked.ok ? picked.photos[0]?.path : undefined;
      if (!path) {
        if (!picked.ok || picked.errors.length) toast('Could not add that photo');
        return;
      }
      const photo = await readPhoto(path);
      // The form may have been closed meanwhile, and another be open.
      if (form?.isConnected) holdPhoto(photo);
    });
  } catch (error) {
    console.error('Picking a photo for a recipe failed:', error);
    toast('Could not add that photo');
  }
}

export async function rcdEditPhoto(): Promise<void> {
  const form = $('rcdPhotoPrev');
  const edited = _rcDeskPhoto && (await call('_editPickedDataUrl', _recipeImg(_rcDeskPhoto)));
  if (!edited) return;
  const photo = await shrunk(edited);
  if (form?.isConnected) holdPhoto(photo);
}

async function readPhoto(path: string): Promise<string> {
  const answer = await kinhaven.imageDataUrl(path);
  if (answer.ok && (await readPicture(answer.dataUrl))) return smallEnough(answer.dataUrl);
  // A kind of picture that pages can't show; the archive may know it.
  const thumb = await kinhaven.photos.thumb(path, { max: 1400, quality: 82 });
  if (!thumb.ok) throw new Error(thumb.error);
  return thumb.dataUrl;
}
