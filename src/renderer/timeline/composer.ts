// The dialog in which a parent captures a moment: who and what it is about, its words, photos or a video, and who was
// there. Each photo becomes a moment of its own.

import type { ImportedPhoto } from '../../shared/bridge/photos';
import type { ImportedVideo } from '../../shared/bridge/videos';
import type { Moment } from '../../shared/document';
import type { Result } from '../../shared/result';
import { editName } from '../../shared/media-objects';
import { $, kidById, toast, uid } from '../core/basics';
import type { Dialog } from '../core/forms/dialogs';
import { wordsWritten } from '../core/forms/dictation';
import { chip, dictated } from '../core/forms/fields';
import { call } from '../core/hooks';
import { takeIn } from '../core/records/loose-files';
import { html, render, update, type Html } from '../core/markup';
import { state } from '../core/state';
import { openWriting } from '../core/forms/writing-dialog';
import { EVENT_TYPES } from '../moments/moment';
import { pictureOf } from '../moments/picture';
import { addEvents, saidOf } from '../moments/store';
import { droppedPaths, tellFailure, type TakenIn } from '../moments/taking-in';
import { isHiding } from '../sharing/folders';
import { keepsArchive } from '../sharing/stays-here';

declare module '../core/hooks' {
  interface Hooks {
    openComposer(folderId?: string | null): void;
    /** Answers the edited picture; null when it was cancelled or left as it was. */
    openPhotoEditor(source: string): Promise<{ dataUrl: string } | null>;
  }
}

interface Composer {
  /** The first moment's: an edited photo is called by it. */
  id: string;
  kidId: string | null;
  type: string;
  photo: string | null;
  /** The photo as it was picked, once it has been edited. */
  origPhoto: string | null;
  /** What the staged photos or the video are called. */
  name: string;
  /** The other photos of the same pick. */
  extraPhotos: string[];
  video: string | null;
  poster: string | null;
  tags: string[];
  /** When each staged file was taken, by its path. */
  taken: Map<string, number>;
  folderId: string | null;
  /** What is being picked, copied or edited; each tells whether it got here. */
  coming: Set<Promise<boolean>>;
  saving: boolean;
}

let comp: Composer = emptied();
let dialog: Dialog | null = null;

export function openComposer(folderId: string | null = null): void {
  closeComposer();
  comp = emptied(folderId);
  dialog = openWriting(frame(), {
    width: 560,
    className: 'composer',
    read: () => [field()?.value.trim(), comp.photo, comp.video],
    files: () => [comp.photo, comp.origPhoto, ...comp.extraPhotos, comp.video, comp.poster],
    onClose: () => (dialog = null),
  });
  Object.assign(dialog.card.dataset, { onDragover: 'compDragOver', onDrop: 'compDrop' });
  renderComposer();
}

export function closeComposer(): void {
  dialog?.close();
}

export function setCompKid(id: string): void {
  comp.kidId = id;
  renderCompChips();
}

export function setCompType(type: string): void {
  comp.type = type;
  renderCompChips();
}

export function toggleCompTag(id: string): void {
  comp.tags = comp.tags.includes(id) ? comp.tags.filter((tag) => tag !== id) : [...comp.tags, id];
  renderCompTags();
}

export function compAddPhoto(): Promise<void> {
  return stage(kinhaven.photos.pickAndImport());
}

export function compAddVideo(): Promise<void> {
  return stage(kinhaven.videos.pickAndImport());
}

/** Files dropped on the dialog are staged like picked ones. */
export async function compDrop(event: Event): Promise<void> {
  event.preventDefault();
  const paths = droppedPaths(event);
  if (paths.length) await stage(kinhaven.photos.importPaths(paths));
}

export async function compEditPhoto(): Promise<void> {
  if (comp.photo) await bring(edit(comp, comp.photo));
}

function stage(asked: Promise<Result<TakenIn>>): Promise<void> {
  const composer = comp;
  return bring(takeIn(asked, (answer) => take(answer, composer)));
}

/** What the composer's moment waits for, should it be saved meanwhile. */
async function bring(coming: Promise<boolean>): Promise<void> {
  const composer = comp;
  composer.coming.add(coming);
  renderStaged();
  try {
    await coming;
  } finally {
    composer.coming.delete(coming);
    renderStaged();
  }
}

function take(answer: Result<TakenIn>, composer: Composer): boolean {
  if (comp !== composer || !dialog) return false;
  if (answer.ok) {
    const { photos = [], videos = [] } = answer;
    const [video, ...others] = photos.length ? [undefined, ...videos] : videos;
    stagePhotos(photos);
    stageVideo(video);
    if (others.length) toast('Each video needs a moment of its own');
  }
  tellFailure(answer);
  return answer.ok ? !answer.errors.length : !answer.error;
}

async function edit(composer: Composer, photo: string): Promise<boolean> {
  const edited = await call('openPhotoEditor', photo);
  if (!edited) return true;
  const saving = kinhaven.photos.saveDataUrl(edited.dataUrl, editName(composer.id, Date.now()));
  return takeIn(saving, (saved) => {
    if (!saved.ok) {
      toast(`Could not save the edit: ${saved.error ?? ''}`);
      return false;
    }
    // Another photo may have been picked while this one was edited.
    if (composer.photo !== photo) return true;
    const taken = composer.taken.get(photo);
    if (taken) composer.taken.set(saved.path, taken);
    composer.origPhoto ??= photo;
    composer.photo = saved.path;
    toast('Photo updated ✓');
    return true;
  });
}

export async function saveMoment(): Promise<void> {
  const saved = comp;
  if (saved.saving) return;
  setSaving(saved, true);
  const isAllHere = [await wordsWritten(), ...(await Promise.all(saved.coming))].every(Boolean);
  const text = field()?.value.trim();
  // Closed while the parent's words were being written down.
  if (comp !== saved || text === undefined) return;
  if (isAllHere && (text || saved.photo || saved.video)) return store(saved, text);
  setSaving(saved, false);
  if (isAllHere) toast('Tell me what happened, or add a photo or video');
}

async function store(saved: Composer, text: string): Promise<void> {
  const { id, kidId, type, photo, origPhoto, extraPhotos, video, poster, folderId, taken } = saved;
  const about = (path: string | null): Partial<Moment> => {
    const takenAt = path && taken.get(path);
    return {
      kidId,
      text,
      tags: [...saved.tags],
      folderId,
      ...(takenAt && { ts: new Date(takenAt).toISOString() }),
    };
  };
  const adding = addEvents(
    video
      ? [{ ...about(video), id, type: 'video', video, poster }]
      : [photo, ...extraPhotos].map((each, i) => ({
          ...about(each),
          ...(!i && { id, ...(origPhoto && { origPhoto }) }),
          type,
          photo: each,
        })),
  );
  closeComposer();
  const last = (await adding).at(-1)!;
  const name = kidById(kidId)?.name;
  // So begins a health record from here, also of a child whose health both parents see.
  const scope = last.scope === 'private' ? ' — 🔒 private to you' : '';
  toast(saidOf(last, `Filed to ${name ? `${name}'s` : 'the'} archive ✓${scope}`));
}

function setSaving(composer: Composer, saving: boolean): void {
  composer.saving = saving;
  const button = dialog?.card.querySelector<HTMLButtonElement>('[data-do="saveMoment"]');
  if (button) button.disabled = saving;
}

function stagePhotos(photos: readonly ImportedPhoto[]): void {
  const [first, ...rest] = photos;
  if (!first) return;
  comp.video = comp.poster = comp.origPhoto = null;
  comp.photo = first.path;
  comp.extraPhotos = rest.map(({ path }) => path);
  for (const { path, takenAt } of photos) if (takenAt) comp.taken.set(path, takenAt);
  comp.name = rest.length ? `${photos.length} photos` : first.name;
  renderStaged();
  field()?.focus();
  if (!field()?.value.trim()) toast('Nice — now add a caption or context so it counts 📝');
}

function stageVideo(video: ImportedVideo | undefined): void {
  if (!video) return;
  comp.photo = comp.origPhoto = null;
  comp.extraPhotos = [];
  comp.video = video.path;
  comp.poster = video.poster;
  if (video.takenAt) comp.taken.set(video.path, video.takenAt);
  comp.name = `🎬 ${video.name}`;
  renderStaged();
  field()?.focus();
  toast('Video added 🎬 — add a caption for the archive (videos aren’t used in the newsletter)');
}

function emptied(folderId: string | null = null): Composer {
  return {
    id: uid(),
    kidId: state.family[0]?.id ?? null,
    type: 'moment',
    photo: null,
    origPhoto: null,
    name: '',
    extraPhotos: [],
    video: null,
    poster: null,
    tags: [],
    taken: new Map(),
    folderId,
    coming: new Set(),
    saving: false,
  };
}

function frame(): Html {
  return html`<h2>Capture the moment</h2>
    <div id="compChips" class="choices"></div>
    <div>
      <label class="field-label" for="compText">
        Add caption or context
        <span class="faint">— what's happening? it feeds the newsletter &amp; the archive</span>
      </label>
      ${dictated('compText', 'e.g. She rode to the end of the jetty and back, and told everyone she met.')}
    </div>
    <div class="staged">
      <span id="compStaged"></span>
      <button class="button" data-do="compAddPhoto">Add photo</button>
      <button
        class="button"
        data-do="compAddVideo"
        title="Add a video — plays on the timeline, never in the newsletter"
      >
        🎬 Add video
      </button>
    </div>
    ${
      keepsArchive() &&
      html`<p class="small quiet">
        ${
          comp.folderId && isHiding(comp.folderId)
            ? '💻 What you add to this folder stays on this computer only.'
            : `💻 This computer keeps your family’s archive: a moment or a drawing goes to your phones when it has a
        photo, and all else stays on this computer only.`
        }
      </p>`
    }
    <div id="compTags"></div>
    <div class="end">
      <button class="button bare" data-do="closeDialog">Cancel</button>
      <button class="button gold" data-do="saveMoment">Save to the archive</button>
    </div>`;
}

function renderComposer(): void {
  renderCompChips();
  renderCompTags();
  renderStaged();
}

export function renderCompChips(): void {
  update(
    $('compChips'),
    html`${
        !!state.family.length &&
        html`<div class="chips" role="group" aria-label="Who is it about?">
          ${state.family.map(({ id, name }) => chip('setCompKid', id, name, id === comp.kidId))}
        </div>`
      }
      <div class="chips" role="group" aria-label="What kind of moment?">
        ${EVENT_TYPES.map(({ id, label }) => chip('setCompType', id, label, id === comp.type))}
      </div>`,
  );
}

export function renderCompTags(): void {
  if (!state.people.length) return;
  update(
    $('compTags'),
    html`<p class="field-label">
        Who was there? <span class="faint">— tag friends &amp; family so it shows on their page</span>
      </p>
      <div class="chips tags" role="group" aria-label="Who was there?">
        ${state.people.map(({ id, name }) => chip('toggleCompTag', id, name, comp.tags.includes(id)))}
      </div>`,
  );
}

function renderStaged(): void {
  const { photo, poster, extraPhotos, name, coming } = comp;
  const picture = photo ?? poster;
  render(
    $('compStaged'),
    html`${picture && pictureOf(picture, '')}
      <span class="name">${coming.size ? 'One moment…' : name}</span> ${
        photo &&
        !extraPhotos.length &&
        html`<button
          class="button bare small"
          data-do="compEditPhoto"
          title="Crop, rotate, brighten — before it's saved"
        >
          ✏️ Edit
        </button>`
      }`,
  );
}

function field(): HTMLTextAreaElement | null {
  return $<HTMLTextAreaElement>('compText');
}
