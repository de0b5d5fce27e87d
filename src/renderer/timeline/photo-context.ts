// Walks a parent through the photos that have no story yet, one at a time: first those of moments, whose caption it
// writes, then photos of the archive that are no moment at all, which a sentence turns into one.

import type { Moment } from '../../shared/document';
import { $, toast, valueOf } from '../core/basics';
import type { Dialog } from '../core/forms/dialogs';
import { wordsWritten } from '../core/forms/dictation';
import { chip, dictated } from '../core/forms/fields';
import { html, render } from '../core/markup';
import { _photoSrc } from '../core/outbox';
import { state } from '../core/state';
import { openWriting } from '../core/forms/writing-dialog';
import { isPicture, pictureOf } from '../moments/picture';
import { hasWords } from '../moments/readiness';
import { addEvent, DELETED_MEANWHILE, keepCaption, momentById, saidOf, saidOfChange } from '../moments/store';
import { NOT_SAVED, stamp } from '../sharing/change';
import { tellOfMoment } from '../sharing/once-shared';
import { staysHere } from '../sharing/stays-here';
import { openComposer } from './composer';

interface Wordless {
  path: string;
  /** The moment to caption; none for a photo that is no moment. */
  eventId: string | null;
  kidId: string | null;
  /** When a photo that is no moment was taken, where that is known. */
  ts?: string;
}

const pc = { queue: [] as Wordless[], i: 0, kidId: null as string | null, saving: false };
const FROM_ARCHIVE = 500;

let dialog: Dialog | null = null;

export async function startPhotoContext(): Promise<void> {
  const wordless = state.events.flatMap(wordlessOf);
  pc.queue = [...wordless, ...(await strayPhotos())];
  pc.i = 0;
  pc.kidId = state.family[0]?.id ?? null;
  pc.saving = false;
  if (!pc.queue.length) {
    toast('No un-captioned photos — add one from the timeline instead');
    openComposer();
    return;
  }
  dialog?.close();
  dialog = openWriting(
    html`<div class="row">
        <h2>Add the story</h2>
        <span id="pcPosition" class="faint"></span>
        <button class="sign close" data-do="closeDialog" aria-label="Close">×</button>
      </div>
      <p class="quiet">
        A sentence now is a memory saved. Years from now you'll be glad you noted what was happening.
      </p>
      <div id="pcPhoto"></div>
      <div id="pcKids" class="chips" role="group" aria-label="Who is it about?"></div>
      <div id="pcWords"></div>
      <div class="end">
        <button class="button bare" data-do="pcSkip">Skip</button>
        <button class="button gold" data-do="pcSave">Save &amp; next</button>
      </div>`,
    { width: 540, className: 'photo-context', read: typed, onClose: () => (dialog = null) },
  );
  pcShow();
}

export function pcShow(): void {
  while (isSettled(pc.queue[pc.i])) pc.i++;
  const item = pc.queue[pc.i];
  if (!item) {
    closePhotoContext();
    toast('All caught up — lovely work 💛');
    return;
  }
  // By it a double click is told from a press for the next photo, which it would skip.
  if (dialog) dialog.card.dataset['key'] = String(pc.i);
  render($('pcPosition'), html`${pc.i + 1} of ${pc.queue.length}`);
  render($('pcPhoto'), pictureOf(item.path, 'The photo without a story'));
  pc.kidId = item.kidId ?? pc.kidId;
  renderPcKids();
  // A new field for each photo: what is still being said about the last one doesn't get into this one.
  render(
    $('pcWords'),
    dictated(
      'pcText',
      "What's happening here? e.g. First time on the big slide, and straight back up again.",
    ),
  );
  $('pcText')?.focus();
}

export async function pcSave(): Promise<void> {
  const item = pc.queue[pc.i];
  if (!item || pc.saving) return;
  pc.saving = true;
  const walk = pc.queue;
  const isWritten = await wordsWritten();
  const text = typed();
  if (pc.queue !== walk) return;
  pc.saving = false;
  if (text && isWritten && item.eventId && !momentById(item.eventId)) return toast(DELETED_MEANWHILE);
  const keeping = text && isWritten ? keep(item, text) : '';
  if (dialog && isWritten) pcSkip();
  const news = await keeping;
  if (news) toast(news);
}

export function pcSkip(): void {
  if (pc.saving) return;
  pc.i++;
  pcShow();
}

export function pickPcKid(id: string): void {
  pc.kidId = id;
  renderPcKids();
}

export function renderPcKids(): void {
  render(
    $('pcKids'),
    html`${state.family.map(({ id, name }) => chip('pickPcKid', id, name, id === pc.kidId))}`,
  );
}

export function closePhotoContext(): void {
  dialog?.close();
}

function typed(): string {
  return valueOf('pcText');
}

/** Answers what to tell the parent when it got no further than here, or not even on the disk. */
async function keep({ eventId, path, ts }: Wordless, text: string): Promise<string> {
  if (!eventId)
    return saidOf(
      await addEvent({ kidId: pc.kidId, type: 'moment', text, photo: path, ...(ts && { ts }) }),
      '',
    );
  const moment = momentById(eventId);
  if (!moment) return '';
  if (pc.kidId && pc.kidId !== moment.kidId) {
    moment.kidId = pc.kidId;
    // The only change that brings other devices whom a moment is about.
    tellOfMoment(moment, 'event-folder', 'meta.kidId');
  }
  stamp(moment);
  // It had none when it came into this walk.
  if (!(await keepCaption(moment, text, ''))) return NOT_SAVED;
  return staysHere() ? saidOfChange(moment, 'Saved ✓') : '';
}

/** Another device has told its story, or deleted it, since the walk began. */
function isSettled(item: Wordless | undefined): boolean {
  if (!item?.eventId) return false;
  const moment = momentById(item.eventId);
  return !moment || hasWords(moment);
}

function wordlessOf(moment: Moment): Wordless[] {
  const path = _photoSrc(moment.photo);
  if (!path || hasWords(moment) || !isPicture(path)) return [];
  return [{ path, eventId: moment.id, kidId: moment.kidId ?? null }];
}

async function strayPhotos(): Promise<Wordless[]> {
  const answer = await kinhaven.archive.list({ limit: FROM_ARCHIVE }).catch(() => undefined);
  if (!answer?.ok) return [];
  // Of an edited photo the archive's own one is the untouched original.
  const used = new Set(state.events.flatMap(({ photo, origPhoto }) => [photo, origPhoto]));
  return answer.photos
    .filter(({ path }) => !used.has(path))
    .map(({ path, ts }) => ({
      path,
      eventId: null,
      kidId: null,
      ...(ts && { ts: new Date(ts).toISOString() }),
    }));
}
