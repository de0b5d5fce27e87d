// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { LettersFolder, LettersItem, Moment, Scope } from '../../shared/document';
import { listenForActions } from '../core/actions';
import { listenForDialogs } from '../core/forms/dialogs';
import { answerQuestions } from '../core/fake-answers';
import { fakeBridge } from '../core/fake-bridge';
import { call, provide } from '../core/hooks';
import { state } from '../core/state';
import { letters as join } from './index';
import { addLettersItem } from './store';
import { lcGo, renderLetters } from './view';

const home: { [id: string]: string } = {};
const filed = vi.fn<(momentId: string) => void>();
const asked = vi.fn<(question: string) => boolean>(() => true);
const picked = vi.fn<() => object>();

join();
listenForActions();
listenForDialogs();
provide({ _drainedItemPath: (id) => home[id] ?? '', openSaveToFolder: filed });

beforeEach(() => {
  answerQuestions(asked);
  asked.mockClear();
  document.body.innerHTML = '<section id="view-letters"></section><i id="toast"></i>';
  fakeBridge({
    'storage:set': () => true,
    'photos:pick-and-import': () => picked() as never,
  });
  Object.assign(state, {
    config: { parentNames: { admin: 'Hannah', coparent: 'Ben' } },
    family: [{ id: 'ava', name: 'Ava' }],
    people: [],
    events: [],
    listOps: [],
    lettersCards: { folders: {}, items: {} },
    view: 'letters',
    letterFolderId: null,
  });
});

const words = (selector: string) =>
  [...document.querySelectorAll(selector)].map((each) => each.textContent?.replace(/\s+/g, ' ').trim());
const toast = () => words('#toast')[0];
const field = (id: string) => document.getElementById(id) as HTMLInputElement;
const items = () => Object.values(state.lettersCards.items);

async function press(label: string, within = 'body'): Promise<void> {
  const button = [...document.querySelectorAll<HTMLElement>(`${within} button`)]
    .toReversed()
    .find((each) => each.textContent.replace(/\s+/g, ' ').trim() === label);
  if (!button) throw new Error(`No button "${label}"`);
  button.click();
  await vi.waitFor(() => undefined);
  await new Promise((done) => setTimeout(done));
}

function folder(id: string, parentId: string | null = null, scope: Scope = 'shared'): LettersFolder {
  return (state.lettersCards.folders[id] = { id, name: id, parentId, scope, updatedAt: 1 });
}

function item(id: string, fields: Partial<LettersItem> = {}): LettersItem {
  return (state.lettersCards.items[id] = {
    id,
    kind: 'card',
    folderId: null,
    photo: '',
    subject: id,
    ...fields,
  });
}

/** The ops since the last look. */
function told(): string[] {
  return state.listOps.splice(0).map((op) => {
    const { op: deed, item, folder, itemId, folderId } = op as never as Record<string, any>;
    return `${deed} ${item?.id ?? folder?.id ?? itemId ?? folderId}`;
  });
}

test('a folder within a private one is private, and so is what is written there', async () => {
  folder('later', null, 'private');
  lcGo('later');
  await press('📁 New folder');
  document.querySelector<HTMLInputElement>('.dialog input')!.value = ' For Ava ';
  await press('OK');
  expect(Object.values(state.lettersCards.folders)[1]).toMatchObject({
    id: expect.stringMatching(/^lcf-[0-9a-z]+-[0-9a-f]{4}$/) as string,
    name: 'For Ava',
    parentId: 'later',
    scope: 'private',
  });
  await press('🎴 Add card');
  expect(words('#lcScope')).toEqual(['🔒 Private to you']);
  field('lcSubject').value = 'When she is eighteen';
  await press('Save');
  expect(toast()).toBe('🎴 Card saved');
  expect(items()).toMatchObject([{ kind: 'card', folderId: 'later', scope: 'private' }]);
  expect(told()).toEqual([]);
});

test('a folder that is shared again brings along what was held back, but nothing private', async () => {
  folder('nan', null, 'private');
  folder('cards', 'nan');
  folder('secret', 'nan', 'private');
  folder('below', 'secret');
  item('one', { folderId: 'nan', createdAt: 2 });
  item('own', { folderId: 'nan', scope: 'private' });
  item('two', { folderId: 'cards' });
  item('three', { folderId: 'below' });
  renderLetters();
  await press('🔒', '.shelf');
  expect(told()).toEqual(['folder nan', 'item one', 'folder cards', 'item two']);
  await press('👪', '.shelf');
  expect(told()).toEqual([]);
  expect(toast()).toBe('🔒 Private from now on. Ben keeps what was shared before.');
});

test('deleting a folder asks for all that it holds, and leaves the moments of its cards', async () => {
  folder('top');
  folder('nan', 'top');
  folder('b', 'nan');
  folder('a', 'nan');
  item('one', { folderId: 'nan' });
  item('two', { folderId: 'a' });
  item('lc-m1', { folderId: 'b' });
  item('else', { folderId: 'top' });
  state.events = [{ id: 'm1', lcItemId: 'lc-m1', folderId: 'letters' } as Moment];
  lcGo('nan');
  await press('🗑 Delete folder');
  expect(asked).toHaveBeenCalledWith('Delete the "nan" folder and its 3 items (and any subfolders)?');
  expect(told()).toEqual(['del one', 'del two', 'del lc-m1', 'delFolder nan', 'delFolder a', 'delFolder b']);
  expect(state.letterFolderId).toBe('top');
  expect(items().map(({ id }) => id)).toEqual(['else']);
  expect(state.events).toMatchObject([{ id: 'm1', folderId: null }]);
  expect(state.events[0]).not.toHaveProperty('lcItemId');
});

test('a letter that the other parent deletes while it is written on stays one of its day', async () => {
  item('nan', { createdAt: 5, text: 'My dear' });
  renderLetters();
  await press('Edit');
  field('lcText').value = 'My dear June';
  state.lettersCards.items = {};
  await press('Save');
  expect(items()).toMatchObject([{ subject: 'nan', text: 'My dear June', createdAt: 5 }]);
});

test('a letter whose folder the other parent deleted is found at the top', () => {
  item('kept', { folderId: 'gone' });
  state.letterFolderId = 'gone';
  renderLetters();
  expect(words('.keepsake h2')).toEqual(['kept']);
});

test('a phone’s photo stays with its card until a parent takes it out', async () => {
  item('lc-1', { photo: 1, _photoRef: { mediaId: 'lc-1' }, subject: '', createdAt: Date.UTC(2026, 5, 3) });
  renderLetters();
  expect(words('.keepsake .media')).toEqual(['📷 photoon its way']);
  await press('Edit');
  expect(words('#lcPhoto .photo-box')[0]).toMatch(/^📷 Photo saved on a phone — it reaches/);
  await press('Save');
  expect(items()).toMatchObject([{ photo: 1, _photoRef: { mediaId: 'lc-1' } }]);

  home['lc-1'] = '/archive/phone-lc-1.jpg';
  items()[0]!.photo = '/archive/phone-lc-1.jpg';
  delete items()[0]!._photoRef;
  renderLetters();
  await press('👪 Shared');
  await press('🔒 Private');
  expect(state.listOps.at(-1)).toMatchObject({ item: { id: 'lc-1', photo: 1 } });
  expect(items()).toMatchObject([{ photo: '/archive/phone-lc-1.jpg' }]);

  delete home['lc-1'];
  await press('Edit');
  await press('Remove');
  await press('Save');
  expect(toast()).toBe('Add a photo, a subject, or some text');
  field('lcText').value = 'From the beach';
  await press('Save');
  expect(state.listOps.at(-1)).toMatchObject({ item: { photo: '', text: 'From the beach' } });
});

test('a photo is picked, and a failure leaves the letter as it was', async () => {
  call('openLetterModal', 'ava');
  expect(field('lcKid').value).toBe('ava');
  for (const answer of [
    { ok: false, canceled: true },
    { ok: false, error: 'No window.' },
  ]) {
    picked.mockReturnValueOnce(answer);
    await press('📷 Add a photo of the letter');
  }
  expect(toast()).toBe('Could not add that photo');
  picked.mockReturnValueOnce({ ok: true, photos: [{ path: '/archive/a.jpg' }], errors: [] });
  await press('📷 Add a photo of the letter');
  await press('Save');
  expect(items()).toMatchObject([{ photo: '/archive/a.jpg', photoChosen: { by: 'admin' }, kidId: 'ava' }]);

  // The other parent writes it down while she fills in who sent it.
  await press('Edit');
  const [{ id }] = items() as [LettersItem];
  state.lettersCards.items[id] = { ...items()[0]!, text: 'My dear Ava' };
  field('lcFrom').value = 'Nana';
  await press('Save');
  expect(items()).toMatchObject([{ from: 'Nana', text: 'My dear Ava' }]);
  told();
  await press('Edit');
  await press('Save');
  expect(told()).toEqual([]);

  // He deletes it while she writes.
  await press('Edit');
  delete state.lettersCards.items[id];
  await press('Save');
  expect(items()).toMatchObject([{ photo: '/archive/a.jpg', kidId: 'ava' }]);
  expect(items()[0]!.id).not.toBe(id);
});

test('a card moves to another folder, and one that was made of a moment moves with that', async () => {
  folder('nan');
  folder('cards', 'nan');
  folder('later', null, 'private');
  item('one');
  renderLetters();
  await press('📁 Move');
  expect(words('.folder-choices button')).toEqual([
    '🏠 All (top level) ✓',
    '📁 nan',
    '📁 nan › cards',
    '📁 later',
  ]);
  await press('📁 nan › cards');
  expect([toast(), items()[0]?.folderId, told()]).toEqual(['Moved to 📁 cards ✓', 'cards', ['item one']]);
  lcGo('cards');
  await press('📁 Move');
  await press('📁 later');
  expect(toast()).toBe('Moved to 📁 later ✓ Private from now on. Ben keeps what was shared before.');
  expect(told()).toEqual([]);

  state.events = [{ id: 'm1', lcItemId: 'one' } as Moment];
  lcGo('later');
  await press('📁 Move');
  expect(filed).toHaveBeenCalledWith('m1');
});

test('a reply to the newsletter becomes a letter to the child', async () => {
  call('openReplyModal', 'May 2026', 'nobody');
  expect(words('.dialog')).toEqual([]);
  call('openReplyModal', '2026-05', 'ava');
  await press('Save as Letter');
  expect(toast()).toBe('Write something!');
  field('replyText').value = ' What a month! ';
  await press('Save as Letter');
  expect(toast()).toBe("Letter saved to Ava's folder");
  expect(state.events).toMatchObject([
    {
      type: 'letter',
      kidId: 'ava',
      folderId: 'letters',
      subject: 'RE: May 2026 Newsletter',
      text: 'What a month!',
    },
  ]);
});

test('others add letters too, and are told when the disk refused one', async () => {
  fakeBridge({ 'storage:set': () => false });
  folder('nan');
  lcGo('nan');
  await press('🗑 Delete folder');
  expect(toast()).toMatch(/^⚠️ Couldn’t write/);
  expect(await addLettersItem({ from: 'Nana', text: 'Lovely photos' }, { say: 'Saved' })).toBe(false);
  expect(toast()).toMatch(/^⚠️ Couldn’t write/);
  expect(items()).toMatchObject([{ kind: 'letter', folderId: null, scope: 'shared', photo: '' }]);
});
