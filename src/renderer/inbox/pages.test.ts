import { beforeEach, expect, test, vi } from 'vitest';
import type { InboxItem, MailPage } from '../../shared/document';
import { fakeBridge } from '../core/fake-bridge';
import { bringPages } from '../core/records/mail-pages';
import { saveInbox, state } from '../core/state';
import { bringWaiting, settlePages } from './pages';

let disk: { list: InboxItem[]; pages: Record<string, MailPage>; isFull?: boolean };
/** Runs whenever something on the disk has changed: the power may go then. */
let changed: () => unknown;

beforeEach(() => {
  vi.stubGlobal('document', { getElementById: () => null });
  changed = () => undefined;
  fakeBridge({
    'storage:set'(key, value) {
      if (key === 'inbox') disk.list = structuredClone(value) as InboxItem[];
      changed();
      return true;
    },
    'mail-pages:read': (ids) => ids.map((id) => disk.pages[id] ?? null),
    'mail-pages:keep'(pages) {
      if (disk.isFull) return [];
      for (const [id, page] of Object.entries(pages)) {
        disk.pages[id] = page;
        changed();
      }
      return Object.keys(pages);
    },
    'mail-pages:keep-only'(ids) {
      for (const id of Object.keys(disk.pages)) if (!ids.includes(id)) delete disk.pages[id];
      changed();
    },
  });
  state.inbox = Array.from({ length: 25 }, (_, i) => ({
    id: `m${i}`,
    text: `Mail ${i}`,
    ...(i % 5 && { html: `<p>${`Layout ${i} `.repeat(200)}` }),
    ...(i % 3 && { attText: `Notice ${i} `.repeat(i % 2 ? 300 : 1) }),
    filed: i > 5,
  }));
  disk = { list: structuredClone(state.inbox), pages: {} };
});

/** What the next start makes of the disk, with each e-mail opened. */
async function afterPowerCut(): Promise<InboxItem[]> {
  const inbox = structuredClone(disk.list);
  await bringPages(...inbox);
  for (const item of inbox) delete item.apart;
  return inbox;
}

test('an inbox of an earlier version is taken over, and whole at each moment', async () => {
  const before = structuredClone(state.inbox);
  const found: Promise<InboxItem[]>[] = [];
  changed = () => found.push(afterPowerCut());
  const settled = settlePages();
  // A parent goes on meanwhile.
  await saveInbox();
  await settled;
  expect(found.length).toBeGreaterThan(20);
  for (const inbox of await Promise.all(found)) expect(inbox).toEqual(before);
  expect(JSON.stringify(disk.list).length).toBeLessThan(5000);
  expect(Object.keys(disk.pages).length).toBeLessThan(25);
});

test('what becomes different later is kept, and the file goes with its e-mail', async () => {
  await settlePages();
  state.inbox = structuredClone(disk.list);
  const [first, second] = state.inbox.slice(1);
  const layout = second!.html;
  await bringWaiting();
  expect([state.inbox[4]!.html, state.inbox[8]!.html]).toEqual([
    expect.stringMatching('Layout 4'),
    undefined,
  ]);
  second!.attText = 'Read at last. '.repeat(200);
  await saveInbox();
  const expected = { html: second!.html, attText: second!.attText };
  expect((await afterPowerCut())[2]).toMatchObject(expected);
  await settlePages();
  expect([disk.pages['m2'], disk.list[2]!.attText, layout]).toEqual([expected, undefined, undefined]);

  state.inbox = state.inbox.filter((item) => item !== first);
  await settlePages();
  expect(disk.pages).not.toHaveProperty('m1');
});

test('a file that the disk doesn’t give today is not written over', async () => {
  await settlePages();
  const { m8, ...others } = disk.pages;
  disk.pages = others;
  state.inbox = structuredClone(disk.list);
  state.inbox[8]!.attText = 'Read at last. '.repeat(200);
  await settlePages();
  expect([m8!.html, disk.pages['m8']]).toEqual([expect.stringMatching('Layout 8'), undefined]);
  await saveInbox();
  expect(disk.list[8]!.attText).toMatch('Read at last.');
});

test('on a full disk the list goes on holding everything', async () => {
  disk.isFull = true;
  const before = structuredClone(state.inbox);
  await settlePages();
  await saveInbox();
  expect([disk.list, disk.pages]).toEqual([before, {}]);
});
