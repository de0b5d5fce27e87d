// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { listenForActions } from '../core/actions';
import { showScreen } from '../core/basics';
import { listenForDialogs } from '../core/forms/dialogs';
import { ensureFolders } from '../core/records/ensure-folders';
import { fakeBridge } from '../core/fake-bridge';
import { ensureLists, state } from '../core/state';
import { keptFolders, keptMoments } from './keeping';
import { _soPick, beginOwn, doStartOwn, startOwnKinhaven } from './start-own';

const folders = ensureFolders({ folders: [{ id: 'beach' }, { id: 'art', kind: 'gallery' }] });
const moments = [
  { id: 'plain', type: 'first' },
  { id: 'dose', type: 'medicine' },
  { id: 'record', type: 'health-record', folderId: 'beach' },
  { id: 'drawing', type: 'drawing', folderId: 'beach' },
  { id: 'collected', type: 'photo', folderId: 'art' },
  { id: 'swim', type: 'photo', folderId: 'beach' },
  { id: 'letter', type: 'letter', folderId: 'letters' },
  { id: 'lost', type: 'photo', folderId: 'deleted-long-ago' },
];

test.each([
  ['nothing', [], [], []],
  ['the timeline, with what has no row of its own', ['timeline'], ['plain', 'letter', 'lost'], []],
  ['health records, wherever they are filed', ['health'], ['dose', 'record'], []],
  ['every drawing', ['gallery'], ['drawing'], []],
  ['a folder and a collection', ['beach', 'art'], ['collected', 'swim'], ['beach', 'art']],
  ['all', ['timeline', 'health', 'gallery', 'beach', 'art'], moments.map(({ id }) => id), ['beach', 'art']],
])('what stays when the parent keeps %s', (_, ticked, kept, definitions) => {
  const keeping = { rows: new Set(ticked) };
  expect(keptMoments(moments, folders, keeping).map(({ id }) => id)).toEqual(kept);
  const builtIn = ['health', 'gallery', 'timeline', 'letters'];
  expect(keptFolders(folders, keeping).map(({ id }) => id)).toEqual([...definitions, ...builtIn]);
});

const whole = { ok: true, verified: true };
const answers = new Map<string, unknown>();
const done: string[] = [];
/** The page that is loaded anew. */
let reloaded: Promise<void> | undefined;

beforeAll(() => {
  listenForActions();
  listenForDialogs();
});
beforeEach(() => {
  document.body.innerHTML = `<i id="toast"></i><div id="s-start-own" class="screen"></div><i id="s-main" class="screen"></i>`;
  done.length = 0;
  reloaded = undefined;
  answers.clear();
  const stored = (key: string) => {
    done.push(`save ${key}`);
    return answers.get(key) !== 'disk full';
  };
  const { kinhaven } = fakeBridge({
    'storage:set': stored,
    'archive:count': () => ({ ok: true, count: 0 }),
    'calendar:replace-all': () => (done.push('empty calendar'), { ok: true }),
    'carried:all': () => (answers.get('pictures') ?? []) as string[],
    'media:purge-deleted'({ paths }) {
      done.push(`delete ${paths.join()}`);
      return { ok: true, removed: [...paths], kept: [] };
    },
    'relay:start-own'({ keeping = null }) {
      done.push('new account');
      const arrival = { account: 'feedfacefeedface', kids: [], access: null, archiveOnly: false };
      vi.spyOn(location, 'reload').mockImplementation(() => {
        reloaded = beginOwn({ ...arrival, by: 'own', keeping });
      });
      return { ok: true, account: arrival.account };
    },
  });
  const run = async () => (done.push('backup'), answers.get('backup') ?? whole);
  Object.assign(globalThis, { kinhaven: { ...kinhaven, backup: { run } } });
  Object.assign(state, {
    config: {
      setupComplete: true,
      isCoParent: true,
      accountId: 'old-account',
      folders: [{ id: 'beach' }],
      onboard: { phone: 'auto', coparent: 'auto', import: true, hidden: true },
    },
    family: [{ id: 'k1', name: 'Ava' }],
    events: moments,
    people: [{ id: 'p1', name: 'Nana' }],
    listOps: [{ id: 'op1', ts: 1, kind: 'names-op' }],
  });
  ensureLists();
  startOwnKinhaven();
});

/** Presses the button, types the word and answers the questions that follow. */
async function create(...replies: string[]): Promise<string | null | undefined> {
  const ended = doStartOwn(document.querySelector<HTMLButtonElement>('[data-do=doStartOwn]')!);
  for (const reply of ['OK', ...replies]) {
    const find = () =>
      [...document.querySelectorAll<HTMLElement>('.dialog button')].at(reply === 'No' ? 0 : -1);
    await expect.poll(find).toBeTruthy();
    const field = document.querySelector<HTMLInputElement>('.dialog input');
    if (field) field.value = 'create ';
    find()!.click();
  }
  await ended;
  await reloaded;
  return document.querySelector('#soProblem')?.textContent;
}

const identity = () => [state.config.isCoParent, state.config.accountId];

test('a fresh start: backup, account, then the removal; the children stay', async () => {
  _soPick('fresh');
  answers.set('pictures', ['/soup.jpg']);
  expect(await create()).toBe('');
  expect(done.slice(0, 2)).toEqual(['backup', 'new account']);
  // Until the settings name the account, the next start does all of it again.
  expect(done.at(-1)).toBe('save config');
  expect(done).toEqual(
    expect.arrayContaining(['save events', 'empty calendar', 'save listOps', 'save people']),
  );
  expect([state.events, state.people, state.listOps, state.family.length]).toEqual([[], [], [], 1]);
  expect(identity()).toEqual([false, 'feedfacefeedface']);
  // Nobody else is in the new family, and what was hidden for good stays hidden.
  expect(state.config.onboard).toEqual({ phone: '', coparent: '', import: true, hidden: true });
  await expect.poll(() => done).toContain('delete /soup.jpg');
});

test('what was unticked goes, the rest stays; everything is kept without a backup', async () => {
  _soPick('pick');
  document.querySelector<HTMLInputElement>('[data-so-keep=beach]')!.checked = false;
  await create();
  expect(state.events.map(({ id }) => id)).not.toContain('swim');
  expect([state.events.length, state.people.length, state.listOps.length]).toEqual([
    moments.length - 1,
    1,
    1,
  ]);
  expect(state.config.folders?.some(({ id }) => id === 'beach')).toBe(false);

  done.length = 0;
  startOwnKinhaven();
  _soPick('all');
  await create();
  expect(done.filter((each) => each !== 'save config')).toEqual(['new account']);
});

test.each([
  ['failed', { ok: false, error: 'The drive is full.' }, [], 'Backup failed: The drive is full.'],
  ['isn’t whole', { ok: true, verified: false }, [], /^Backup failed: what was written doesn’t match/],
  ['was cancelled, and the parent thinks again', { ok: false, canceled: true }, ['No'], ''],
])('nothing changes when the backup %s', async (_, answer, replies, told) => {
  answers.set('backup', answer);
  _soPick('fresh');
  expect(await create(...replies)).toEqual(told instanceof RegExp ? expect.stringMatching(told) : told);
  expect(done).toEqual(['backup']);
  expect([state.events.length, ...identity()]).toEqual([moments.length, true, 'old-account']);
  expect(document.querySelector('fieldset')?.disabled).toBe(false);
});

test('nothing changes when a fresh invite was opened while the backup ran', async () => {
  _soPick('fresh');
  showScreen('s-join-family');
  await create();
  expect([done, state.events.length]).toEqual([['backup'], moments.length]);
});

test('a removal that the disk refuses is tried again, not reported as done', async () => {
  answers.set('people', 'disk full');
  _soPick('fresh');
  const ended = create();
  await expect.poll(() => document.querySelector('.question')?.textContent).toMatch(/couldn’t save/);
  answers.clear();
  document.querySelector<HTMLElement>('[data-ok]')!.click();
  await ended;
  expect(done.filter((each) => each === 'save people')).toHaveLength(2);
});
