// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { openPage, type Op, type Page } from '../histories/fake-family';

const DAY = 86_400_000;
const id = 'h';

let now: number;
let [hers, his]: Page[] = [];
const files = () => [hers!, his!].map((page) => page.filesOnDisk());

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  now = Date.UTC(2026, 4, 20, 10);
  [hers, his] = [await openPage('admin', 0), await openPage('coparent', 0)];
  for (const page of [hers, his]) page.begin();
  his.use(now);
  const attachment = { path: his.file(id, 'letter.pdf'), name: 'Letter.pdf', mime: 'application/pdf' };
  await his.moments.addEvent({
    id,
    type: 'health-record',
    folderId: 'health',
    scope: 'shared',
    photo: his.file(id, 'scan.jpg'),
    attachment,
  });
  for (const op of his.leaving()) await arrive(hers, op);
  return () => void vi.useRealTimers();
});

async function arrive(page: Page, op: Op): Promise<void> {
  page.use((now += 1000));
  await page.take(op);
  await page.clearAway();
}

function deleteOn(page: Page): void {
  page.use((now += 1000));
  page.deleteMoment(id);
  page.outbox.emitSyncOp({ kind: 'event-del', eventId: id });
}

/** What her phone tells when she makes the record private, and when she shares it again. */
async function onHerPhone(op: Op): Promise<void> {
  const told = { id, kind: 'health-op', updatedAt: (now += 1000), _role: 'admin', ...op };
  for (const page of [hers!, his!]) await arrive(page, told);
}
const hide = { op: 'delete' };
const share = { title: 'Tests', scope: 'shared' };

test('a record that a phone makes private has its scan and its document again once it is shared, also after a restart', async () => {
  await onHerPhone(hide);
  expect([hers, his].map((page) => page!.state.events)).toEqual([[], []]);
  for (const { state } of [hers!, his!]) state.config = JSON.parse(JSON.stringify(state.config));
  await onHerPhone(share);
  expect([hers, his].map((page) => page!.lostFiles())).toEqual([[], []]);
  for (const { state } of [hers!, his!])
    expect(state.events).toMatchObject([{ title: 'Tests', attachment: { name: 'Letter.pdf' } }]);
  expect([hers, his].map((page) => page!.state.config._filesLeft)).toEqual([{}, {}]);

  deleteOn(his!);
  for (const op of his!.leaving()) await arrive(hers!, op);
  expect(hers!.state.events, 'it is still his to delete').toEqual([]);
});

test.each(['this computer', 'her other one', 'her other one while it is private'])(
  'a record of his that she deletes on %s, and her phone writes anew, is still his to delete',
  async (where) => {
    if (where.endsWith('private')) await onHerPhone(hide);
    if (where === 'this computer') deleteOn(hers!);
    else await arrive(hers!, { kind: 'event-del', eventId: id, ts: now, _role: 'admin' });
    expect(hers!.state.events).toEqual([]);
    await onHerPhone(share);
    expect(hers!.state.events).toMatchObject([{ title: 'Tests' }]);
    deleteOn(his!);
    for (const op of his!.leaving()) await arrive(hers!, op);
    expect(hers!.state.events).toEqual([]);
  },
);

test('the scan of a record that never comes back goes after a month, and the only copy of its document stays', async () => {
  await onHerPhone(hide);
  expect(files()).toEqual([['scan.jpg'], ['letter.pdf', 'scan.jpg']]);
  now += 32 * DAY;
  for (const page of [hers!, his!]) {
    page.use(now);
    await page.clearAway();
  }
  expect(files()).toEqual([[], ['letter.pdf']]);
  await onHerPhone(share);
  expect(his!.state.events).toMatchObject([{ attachment: { name: 'Letter.pdf' } }]);
});

test('what came with the record stands, and a parent who deletes it deletes all of it', async () => {
  await onHerPhone(hide);
  const taken = {
    id,
    type: 'health-record',
    scope: 'shared',
    photo: '/archive-9/new.jpg',
    _role: 'admin',
    addedAt: now,
  };
  await arrive(his!, { ...taken, _at: { record: now + 1, scope: now + 1, attachment: now + 1 } });
  expect(files()[1]).toEqual(['new.jpg']);

  const ts = (now += 1000);
  await onHerPhone(hide);
  // On her other computer, and before that.
  await arrive(hers!, { kind: 'event-del', eventId: id, ts, _role: 'admin' });
  expect(files()[0]).toEqual([]);
});
