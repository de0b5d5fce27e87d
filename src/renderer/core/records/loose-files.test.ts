// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { Moment } from '../../../shared/document';
import { fakeBridge } from '../fake-bridge';

let removed: string[];
let told: string[];
let disk: boolean;
let carried: string[];
const photo = (path: string) => Promise.resolve({ ok: true as const, path });

beforeEach(() => {
  localStorage.clear();
  [removed, told] = [[], []];
  disk = true;
  carried = [];
  fakeBridge({
    'storage:set': () => disk,
    'carried:all': () => carried,
    'media:purge-deleted'({ eventId, paths }) {
      told.push(eventId);
      removed.push(...paths.map((path) => `${eventId}${path}`));
      return { ok: true, removed: [...paths], kept: [] };
    },
  });
});

/** The app after a start. */
async function start(accountId: string, events: Moment[] = []) {
  vi.resetModules();
  const [files, core] = await Promise.all([import('./loose-files'), import('../state')]);
  Object.assign(core.state, { config: { accountId }, events });
  return { ...files, ...core };
}

test('what a form held when the app was closed goes after the next start, in the same family only', async () => {
  const first = await start('ours');
  let form: string[] = [];
  first.keepShown(() => form);
  await first.takeIn(photo('/saved.jpg'), () => void (form = ['/saved.jpg', '/typed.jpg']));
  await first.takeIn(photo('/typed.jpg'), () => undefined);
  await first.letGo();
  expect(removed).toEqual([]);
  await (await start('theirs')).letGo();
  expect(removed).toEqual([]);
  await (await start('ours', [{ id: 'm', photo: '/saved.jpg' }])).letGo();
  expect(removed).toEqual(['/typed.jpg']);
});

test('the host hears of a deleted moment also when all its files stay: it knows the earlier edits', async () => {
  const { letGo, state } = await start('ours', [{ id: 'twin', photo: '/both.jpg' }]);
  state.newsletters = [{ id: 'may', items: [{ files: ['/sent.jpg', '/hand.jpg'] }] }];
  await letGo(['/both.jpg'], 'm1');
  await letGo(['/sent.jpg'], 'm2');
  await letGo(['/hand.jpg']);
  expect([removed, told]).toEqual([[], ['m1', 'm2']]);
});

test('nothing goes while the disk lacks what is here, nor with a record that somebody writes anew', async () => {
  const { keepShown, letGo, saveEvents, saveRefused } = await start('ours');
  disk = false;
  await saveEvents();
  await letGo(['/old.jpg']);
  expect(removed).toEqual([]);
  disk = true;
  await saveRefused();
  // The other parent has deleted the record that is open here.
  const close = keepShown(() => ['/report.jpg']);
  await letGo(['/report.jpg', '/report-untouched.jpg'], 'h');
  expect(removed).toEqual(['/old.jpg']);
  close();
  await letGo();
  expect(removed).toEqual(['/old.jpg', 'h/report.jpg', 'h/report-untouched.jpg']);
});

test('a photo that another device sends too stays until its record is here', async () => {
  const { letGo, state, takeIn, whileArriving } = await start('ours');
  let fold = (): void => undefined;
  const arriving = whileArriving(() => new Promise<void>((resolve) => (fold = resolve)));
  // Both parents add it, and one of them thinks better of it.
  await takeIn(photo('/beach.jpg'), () => undefined);
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(removed).toEqual([]);
  state.events.push({ id: 'his', photo: '/beach.jpg' });
  fold();
  await arriving;
  await letGo(['/other.jpg']);
  expect(removed).toEqual(['/other.jpg']);
});

test('a picture that no record names goes after a start, unless records were lost', async () => {
  const { letGoOfUnnamed, state } = await start('ours');
  carried = ['a', 'b'].map((sign) => `/archive/carried/${sign.repeat(40)}-9.jpg`);
  await letGoOfUnnamed();
  state.people = [{ id: 'p', name: 'Oma', photo: carried[0]! }];
  state.config._lostRecords = 'maybe';
  await letGoOfUnnamed();
  expect(removed).toEqual([]);
  delete state.config._lostRecords;
  await letGoOfUnnamed();
  expect(removed).toEqual([carried[1]]);
});
