// @vitest-environment happy-dom
// What parents take into forms, against a real archive: whatever they do there, each file belongs to something, and nothing
// shows a photo that is gone.
import { copyFileSync, existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { testArchive, type TestArchive } from '../host/archive/test-archive';
import { createStore } from '../host/core/store';
import { eachFile, FILES } from '../shared/document/files';
import { isDeleted } from '../shared/leaving';
import { editOwner } from '../shared/media-objects';
import { listenForDialogs } from './core/forms/dialogs';
import { answerQuestions } from './core/fake-answers';
import { fakeBridge } from './core/fake-bridge';
import { provide } from './core/hooks';
import { letGo } from './core/records/loose-files';
import { ensureLettersCards, ensureLists, saveRefused, savers, state } from './core/state';
import { _sync } from './core/sync-state';
import { addDrawings, galDrop } from './gallery/add';
import * as health from './health/form';
import * as healthFile from './health/form-file';
import * as letter from './letters/editor';
import { lcDeleteItem } from './letters/store';
import { deleteEventConfirm } from './moments/delete';
import { buildNewsletter, setupNewsletter } from './newsletter/build';
import { _nlItems } from './newsletter/draft';
import { nlAddPhotoMoment, nlCardDelete, nlCardDeletePhoto } from './newsletter/edit';
import { doPublish, openPublish } from './newsletter/publish';
import { filesOfDrafts, saveNLDraft } from './newsletter/saved-drafts';
import { editMomentPhoto, revertMomentPhoto } from './photo-editor/moment-photo';
import { _recipeEditDesk, deleteEditedRecipe, saveRecipeDesktop } from './recipes/form';
import { rcdPickPhoto } from './recipes/form-photo';
import { addRecipe, folderForRecipe } from './recipes/store';
import * as composer from './timeline/composer';

let here: TestArchive;
let disk: boolean;
let upTo: (limit: number) => number;
const edited = { dataUrl: '' };

listenForDialogs();
provide({ filesOfDrafts, openPhotoEditor: async () => (upTo(4) ? { ...edited } : null) });

beforeEach(async () => {
  upTo = random(32);
  disk = true;
  here = testArchive({
    now: () => Date.now(),
    shell: {
      async pickFiles({ accept = [], multiple }) {
        if (!upTo(8)) return [];
        const kind = accept.includes('.mp4') ? 'mp4' : accept.includes('.pdf') && upTo(2) ? 'pdf' : 'jpg';
        return some(kind, multiple ? 1 + upTo(3) : 1);
      },
    },
  });
  const photo = await sharp({ create: { width: 8, height: 8, channels: 3, background: '#d9a066' } })
    .jpeg()
    .toBuffer();
  writeFileSync(join(here.outside, 'a.jpg'), photo);
  for (const name of ['a.mp4', 'a.pdf']) writeFileSync(join(here.outside, name), name);
  edited.dataUrl = `data:image/jpeg;base64,${photo.toString('base64')}`;
  vi.stubGlobal(
    'Image',
    class {
      src = '';
      naturalWidth = 8;
      naturalHeight = 8;
      decode = async () => undefined;
    },
  );
  answerQuestions(() => [true, true, true, false, null][upTo(5)]);
  document.body.innerHTML = '<section id="view-newsletter"></section><i id="toast"></i>';
  const store = createStore(here.host);
  fakeBridge({
    ...here.ask,
    'storage:get': (key) => store.get(key),
    'storage:set': (key, value) => disk && store.set(key, value),
    'qr:make': () => ({ ok: false, error: 'none' }),
    'relay:media-refresh': () => ({ ok: true }),
    'relay:newsletter-send': () => ({ ok: true, sent: 1, failed: 0 }),
    'relay:newsletter-scheduled': () => ({ ok: true, jobs: [] }),
  });
  _sync.relay = { paired: true, url: 'https://r', account: 'abcdefghij' };
  Object.assign(state, { config: {}, listOps: [], newsletters: [], events: [], view: 'settings' });
  Object.assign(state, { lists: null, lettersCards: null, memory: null });
  state.family = [{ id: 'ava', name: 'Ava' }];
  state.people = [{ id: 'nana', name: 'Nana', email: 'nana@mail.example', canReceive: true }];
  ensureLists();
  ensureLettersCards();
  for (const save of Object.values(savers)) await save();
  setupNewsletter();
});
afterEach(() => {
  vi.unstubAllGlobals();
  here.remove();
});

let copies = 0;

/** As from a camera, which begins to count anew: many are called the same. */
function some(kind: string, count: number): string[] {
  return Array.from({ length: count }, () => {
    const path = join(here.outside, `IMG_${copies++ % 20}.${kind}`);
    copyFileSync(join(here.outside, `a.${kind}`), path);
    return path;
  });
}

const one = <T>(list: readonly T[]): T | undefined => list[upTo(list.length)];
const moment = () => one(state.events)?.id ?? '';
const drop = () => {
  const files = [...some('jpg', 1 + upTo(2)), ...some('mp4', upTo(2))].map((path) => ({ path }));
  return Object.assign(new Event('drop'), { dataTransfer: { files } });
};
const write = (id: string) => {
  const field = document.getElementById(id) as HTMLInputElement | null;
  if (field && upTo(3)) field.value = `Written ${upTo(1000)}`;
};
/** The road of Escape and of a click beside. */
const leave = () => [...document.querySelectorAll<HTMLElement>('.modal-veil.show')].at(-1)?.click();

/** What is done in a form opens it first where it isn't. */
const within = (field: string, open: () => void, step: () => unknown) => () => {
  if (!document.getElementById(field)) open();
  return step();
};
const begin = () => composer.openComposer();
const inMoment = (step: () => unknown) => within('compText', begin, step);
const openLetter = () =>
  letter.lcAddItem('letter', upTo(2) ? one(Object.keys(state.lettersCards.items)) : '');
const inLetter = (step: () => unknown) => within('lcText', openLetter, step);
const openRecord = () =>
  health.openHealthRecord(
    upTo(2) ? one(state.events.filter(({ type }) => type === 'health-record'))?.id : '',
  );
const inRecord = (step: () => unknown) => within('hrTitle', openRecord, step);
const inRecipe = (step: () => unknown) => within('rcdName', () => _recipeEditDesk(recipe()), step);

const STEPS: { readonly [what: string]: () => unknown } = {
  leave,
  'another moment': begin,
  'add photos': inMoment(composer.compAddPhoto),
  'add a film': inMoment(composer.compAddVideo),
  'drop files': inMoment(() => composer.compDrop(drop())),
  'edit before saving': inMoment(composer.compEditPhoto),
  'save the moment': inMoment(() => (write('compText'), composer.saveMoment())),
  'edit its photo': () => editMomentPhoto(moment(), async () => (upTo(4) ? (edited as never) : null)),
  'take that back': () => revertMomentPhoto(moment()),
  'delete a moment': () => deleteEventConfirm(moment()),
  'add drawings': addDrawings,
  'drop drawings': () => galDrop(document.createElement('i'), drop()),
  'another letter': openLetter,
  'its photo': inLetter(letter.lcPickPhoto),
  'without a photo': inLetter(letter.lcRemovePhoto),
  'save the letter': inLetter(() => (write('lcSubject'), letter.lcSaveItem())),
  'delete a letter': () => lcDeleteItem(one(Object.keys(state.lettersCards.items)) ?? ''),
  'another health record': openRecord,
  'attach a file': inRecord(healthFile.pickHealthAttachment),
  'edit the attached': inRecord(healthFile.editHrPhoto),
  'attach nothing': inRecord(healthFile.removeHrAttachment),
  'save the record': inRecord(() => (write('hrTitle'), health.saveHealthRecord())),
  'delete the record': inRecord(health.deleteHealthRecord),
  'a photo of the dish': inRecipe(rcdPickPhoto),
  'save the recipe': inRecipe(() => saveRecipeDesktop(recipe().id)),
  'delete a recipe': () => deleteEditedRecipe(recipe().id),
  'lay out a newsletter': buildNewsletter,
  'a photo by hand': () => _nlItems && nlAddPhotoMoment(),
  'a photo less': () => nlCardDeletePhoto(upTo(_nlItems?.length ?? 0), 0),
  'a block less': () => nlCardDelete(upTo(_nlItems?.length ?? 0)),
  'keep the draft': () => saveNLDraft(),
  'send it': () => {
    if (!_nlItems?.length || upTo(4)) return undefined;
    openPublish();
    return doPublish();
  },
  'the disk fills up': () => (disk = upTo(6) > 0),
};

function recipe() {
  return one(state.lists.recipes.items) ?? addRecipe({ listId: folderForRecipe().id, text: 'Pancakes' });
}

test('after a thousand steps in every form each file of the archive is named, and each photo is there', async () => {
  const steps = Object.entries(STEPS);
  const done: string[] = [];
  const underWay: Promise<unknown>[] = [];
  for (let i = 1; i <= 1000; i++) {
    const [what, step] = one(steps)!;
    done.push(what);
    // A parent doesn't always wait for what she has asked for.
    const doing = Promise.resolve(step());
    underWay.push(doing);
    if (upTo(5)) await doing;
    if (i % 50) continue;
    disk = true;
    await Promise.all(underWay.splice(0));
    for (let open = 0; open < 20; open++) {
      leave();
      await new Promise((resolve) => setTimeout(resolve));
    }
    await saveRefused();
    await letGo();
    expect({ lost: lost(), nameless: nameless() }, done.slice(-50).join(', ')).toEqual({
      lost: [],
      nameless: [],
    });
  }
  expect(new Set(done).size).toBe(steps.length);
  expect(state.events.length).toBeGreaterThan(20);
}, 240_000);

/** No newsletter shows a moment that was deleted. */
function lost(): string[] {
  return [...named(({ id }) => !id || !isDeleted(id, state.config))].filter((path) => !existsSync(path));
}

function nameless(): string[] {
  const names = named();
  const owners = new Set(state.events.map(({ id }) => editOwner(id)));
  const isEarlierEdit = (path: string) => owners.has(/^edited-(.{8})-/.exec(basename(path))?.[1] ?? '');
  return readdirSync(join(here.host.dataDir, 'archive'), { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((path) => !names.has(path) && !isEarlierEdit(path));
}

/** By a record or a draft on disk, or by the sheet that a parent is working on. */
function named(isShown: (item: { id?: string }) => boolean = () => true): Set<string> {
  const names = new Set(_nlItems?.filter(isShown).flatMap(({ files }) => files));
  const { listOps: _told, ...stores } = FILES.stored;
  for (const [key, places] of Object.entries({ ...stores, newsletterDrafts: stores.newsletters })) {
    const file = join(here.host.dataDir, `${key}.json`);
    const record: unknown = JSON.parse(existsSync(file) ? readFileSync(file, 'utf8') : '{}', (name, value) =>
      name === 'items' && key.startsWith('newsletter')
        ? (value as object[]).filter(isShown)
        : (value as unknown),
    );
    eachFile(places, record, (path) => void names.add(path));
  }
  names.delete('');
  return names;
}

function random(seed: number): (limit: number) => number {
  let at = seed;
  return (limit) => {
    at = (at + 0x6d2b79f5) | 0;
    let mixed = Math.imul(at ^ (at >>> 15), 1 | at);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return Math.floor((((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296) * limit);
  };
}
