// What a parent does to the draft, besides writing on it.

import { toast } from '../core/basics';
import { ask } from '../core/forms/dialogs';
import { letGo, takeIn } from '../core/records/loose-files';
import { _nlItems, addedBlock, type DraftItem } from './draft';
import { focusNext, renderNLDraft } from './draft-view';
import { keepSoon } from './saved-drafts';

export function nlCardDeletePhoto(item: number, photo: number): void {
  const held = _nlItems?.[item];
  if (!held) return;
  held.imgs.splice(photo, 1);
  void letGo(held.files.splice(photo, 1));
  held.img = held.imgs[0] ?? '';
  renderNLDraft();
  keepSoon();
}

/** The moment itself stays as it is. */
export async function nlCardDelete(item: number): Promise<void> {
  const moment = _nlItems?.[item];
  if (!moment || !(await ask('Remove this moment from the newsletter?', 'Remove'))) return;
  const at = _nlItems?.indexOf(moment) ?? -1;
  if (at < 0) return;
  _nlItems!.splice(at, 1);
  void letGo(moment.files);
  renderNLDraft();
  keepSoon();
}

export function nlAddPhotoMoment(): Promise<void> {
  return takeIn(kinhaven.photos.pickAndImport(), async (answer) => {
    const picked = pathsIn(answer);
    if (!picked) return;
    const block = await addedBlock(picked);
    if (!block.imgs.length) return toast('Could not load that image');
    append(block);
    toast('Photo added — click its caption to write something', { sync: true });
  });
}

export async function addNLItem(): Promise<void> {
  append(await addedBlock([]));
  toast('Text block added — click it to type');
}

/** Where the photos lie in the archive that a parent has picked; null when they picked none. */
function pathsIn(answer: Awaited<ReturnType<typeof kinhaven.photos.pickAndImport>>): string[] | null {
  if (!answer.ok) return answer.canceled ? null : [];
  const { photos, errors } = answer;
  return photos.length || errors.length ? photos.map(({ path }) => path) : null;
}

function append(block: DraftItem): void {
  if (!_nlItems) return;
  focusNext(_nlItems.push(block) - 1);
  renderNLDraft();
  keepSoon();
}
