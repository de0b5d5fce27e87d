import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { Phone } from '../../tools/phone';
import type { LocalRelay } from '../../tools/relay/server';
import { launch, sure, type App } from './app';
import {
  act,
  handOver,
  isLive,
  joinedBy,
  localRelay,
  phoneOf,
  SECRET,
  stored,
  writeFamilyWithSecrets,
} from './family';

const DAY = 86_400_000;

test(
  'a second computer beside the first, and then in its place, takes nothing from the phones and the relay',
  { timeout: 300_000 },
  async () => {
    let days = 0;
    const relay = await localRelay({ now: () => Date.now() + days * DAY });
    const userData = mkdtempSync(join(tmpdir(), 'kh-family-'));
    onTestFinished(() => rmSync(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));
    await writeFamilyWithSecrets(join(userData, 'kinhaven-data'));
    const first = await launch({ relay, userData });
    await isLive(first);
    const phone = await phoneOf(first, relay);
    const his = await joinedBy(first, relay);
    await expect.poll(() => media(relay).length, { timeout: 60_000 }).toBeGreaterThan(30);
    await expect.poll(async () => (await named(phone)).size).toBeGreaterThan(40);
    await settled(relay);
    const [stamps, rows] = [media(relay), await named(phone)];

    const second = await pairedWith(phone, relay, first);
    for (const { page } of [second, first, second]) await act(page, 'syncNow');
    await settled(relay);
    const writers = new Set(
      relay.calls
        .filter(({ method, path }) => method === 'PUT' && path === '/v1/snapshot')
        .map(({ headers }) => headers['x-device-id']),
    );
    expect(writers.size).toBe(1);
    expect(media(relay)).toEqual(expect.arrayContaining(stamps));
    expect([...(await named(phone))]).toEqual(expect.arrayContaining([...rows]));

    // The first one breaks. Its photos are nowhere else now, and what she kept to herself is on her phone only.
    await first.close();
    days = 1.1;
    await add(second, 'written in its place');
    await act(second.page, 'syncNow');
    await expect.poll(async () => [...(await captions(phone))]).toContain('written in its place');
    await settled(relay);
    expect(media(relay)).toEqual(expect.arrayContaining(stamps));
    expect([...(await named(phone))]).toEqual(expect.arrayContaining([...rows]));
    expect(JSON.stringify(await stored(his))).not.toContain(SECRET);

    // It was only being repaired.
    const again = await launch({ relay, userData });
    await isLive(again);
    await expect
      .poll(async () => (await stored(again)).events.map(({ text }) => text))
      .toContain('written in its place');
    await add(again, 'written by the first');
    await expect.poll(async () => [...(await captions(phone))]).toContain('written by the first');

    // From now on she works on one for some days, and then on the other, also in her diary. The second one's clock is a day
    // behind.
    await second.page.evaluate((day) => {
      const now = Date.now.bind(Date);
      Date.now = () => now() - day;
    }, DAY);
    const diary = (await stored(again)).events.find(({ folderId }) => folderId === 'f_later')!;
    const written = ['written in its place', 'written by the first'];
    for (const away of [2, 1.1, 9, 3]) {
      await again.close();
      days += away;
      written.push(`on the second after ${away}`, `on the first after ${away}`);
      await add(second, written.at(-2)!);
      await act(second.page, 'syncNow');
      const told = async () => [...(await captions(phone))];
      await expect.poll(told, { timeout: 20_000 }).toEqual(expect.arrayContaining(written.slice(0, -1)));
      await correct(second, diary.id, `diary, second after ${away}`);
      await expect.poll(told, { timeout: 20_000 }).toContain(`diary, second after ${away}`);
      await again.restart();
      await isLive(again);
      await add(again, written.at(-1)!);
      await expect.poll(told, { timeout: 20_000 }).toEqual(expect.arrayContaining(written));
      expect(await told()).toContain(`diary, second after ${away}`);
      await correct(again, diary.id, `diary, first after ${away}`);
      await expect.poll(told, { timeout: 20_000 }).toContain(`diary, first after ${away}`);
    }
    expect([...(await named(phone))]).toEqual(expect.arrayContaining([...rows]));
    expect(media(relay)).toEqual(expect.arrayContaining(stamps));
  },
);

test(
  'a damaged or outdated timeline costs the phones nothing, however often the app starts',
  { timeout: 240_000 },
  async () => {
    const relay = await localRelay();
    const userData = mkdtempSync(join(tmpdir(), 'kh-family-'));
    onTestFinished(() => rmSync(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));
    const dataDir = join(userData, 'kinhaven-data');
    await writeFamilyWithSecrets(dataDir);
    const timeline = join(dataDir, 'events.json');
    const app = await launch({ relay, userData });
    await isLive(app);
    const phone = await phoneOf(app, relay);
    await expect.poll(async () => (await named(phone)).size, { timeout: 60_000 }).toBeGreaterThan(40);
    await settled(relay);
    const [stamps, rows, whole] = [media(relay), await named(phone), readFileSync(timeline, 'utf8')];

    const moments = JSON.parse(whole) as { id: string }[];
    const some = JSON.stringify(moments.slice(0, 20));
    for (const damage of ['no JSON', null, some, whole]) {
      await app.close();
      if (damage !== null) writeFileSync(timeline, damage);
      await app.restart();
      await isLive(app);
      const before = relay.calls.length;
      await act(app.page, 'syncNow');
      await expect
        .poll(() =>
          relay.calls
            .slice(before - 20)
            .some(({ path, method }) => path === '/v1/snapshot' && method === 'PUT'),
        )
        .toBe(true);
      await settled(relay);
      expect([...(await named(phone))]).toEqual(expect.arrayContaining([...rows]));
      expect(media(relay)).toEqual(expect.arrayContaining(stamps));
      const empty = app.page.getByText('Your moments aren’t here right now');
      if (damage === 'no JSON') await empty.waitFor();
      if (damage !== null) continue;
      // What the disk doesn't give at the second start comes back from the phones.
      const told = moments.flatMap(({ id }) => (rows.has(id) ? id : []));
      const held = async () => (await stored(app)).events.map(({ id }) => id);
      await expect.poll(held, { timeout: 30_000 }).toEqual(expect.arrayContaining(told));
      await expect.poll(() => empty.count()).toBe(0);
    }
    // All is back, and a deletion counts again.
    const [{ id }] = (await stored(app)).events as [{ id: string }];
    await act(app.page, 'deleteEventConfirm', { id });
    await sure(app.page);
    await expect.poll(async () => (await named(phone)).has(id)).toBe(false);
  },
);

test(
  'her second computer and the other parent’s get back what their disks have lost, he nothing of hers',
  { timeout: 180_000 },
  async () => {
    const relay = await localRelay();
    const userData = mkdtempSync(join(tmpdir(), 'kh-family-'));
    onTestFinished(() => rmSync(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));
    await writeFamilyWithSecrets(join(userData, 'kinhaven-data'));
    const first = await launch({ relay, userData });
    await isLive(first);
    const phone = await phoneOf(first, relay);
    const his = await joinedBy(first, relay);
    const second = await pairedWith(phone, relay, first);
    await settled(relay);
    for (const app of [his, second]) {
      const held = (await stored(app)).events.map(({ id }) => id);
      await app.close();
      writeFileSync(join(app.dataDir, 'events.json'), '[{');
      await app.restart();
      await app.page.getByText('Your moments aren’t here right now').waitFor();
      await app.restart();
      await expect.poll(async () => (await stored(app)).config._lostRecords).toBeUndefined();
      // The first one looks every few minutes whether another needs a copy.
      await act(first.page, 'syncNow');
      const here = async () => (await stored(app)).events.map(({ id }) => id);
      await expect.poll(here, { timeout: 40_000 }).toEqual(expect.arrayContaining(held));
    }
    expect(JSON.stringify(await stored(his))).not.toContain(SECRET);
  },
);

test.each(['the other parent’s', 'her second one'])(
  'of old moments that her computer has lost %s knows all the words',
  { timeout: 180_000 },
  async (which) => {
    const relay = await localRelay();
    const long = `${'A long day at the beach. '.repeat(8)}And then home.`;
    // Phones have only the beginning of it.
    const events = Array.from({ length: 160 }, (_, i) => ({
      id: `m${i}`,
      ts: new Date(Date.UTC(2020, 1, 1 + i)).toISOString(),
      addedAt: Date.UTC(2020, 1, 1 + i),
      text: i ? `Day ${i}` : long,
    }));
    const ava = { id: 'ava', name: 'Ava', dob: '2019-03-02', notes: 'Likes the sea' };
    const data = { config: { setupComplete: true }, family: [ava], events };
    const hers = await launch({ relay, data });
    await isLive(hers);
    const phone = await phoneOf(hers, relay);
    await expect.poll(async () => (await named(phone)).size).toBeGreaterThan(160);
    const isHis = which === 'the other parent’s';
    const other = await (isHis ? joinedBy(hers, relay) : pairedWith(phone, relay, hers));
    await expect.poll(async () => (await stored(other)).events.length).toBe(160);
    await hers.close();
    writeFileSync(join(hers.dataDir, 'events.json'), '[{');
    for (let start = 0; start < 2; start++) await hers.restart();
    const words = async () => (await stored(hers)).events.find(({ id }) => id === 'm0')?.text;
    await expect.poll(words, { timeout: 20_000 }).toContain('A long day');
    await expect.poll(async () => (await stored(hers)).config._lostRecords).toBeUndefined();
    await act(other.page, 'syncNow');
    await expect.poll(words, { timeout: 30_000 }).toBe(long);
  },
);

test('once her computer has handed over, it says that it can’t mail a phone’s newsletter', async () => {
  const relay = await localRelay();
  const people = [{ id: 'nana', name: 'Nana', email: 'nana@mail.example', canReceive: true }];
  const data = { config: { setupComplete: true }, family: [{ id: 'ava', name: 'Ava' }], people };
  const hers = await launch({ relay, data });
  await isLive(hers);
  const phone = await phoneOf(hers, relay);
  await handOver(hers);
  const newsletter = { id: 'Spring', title: 'Spring', items: [{ text: 'At the sea' }] };
  await phone.push([
    { kind: 'newsletter-op', op: 'save', id: 'Spring', ts: Date.now(), newsletter },
    { kind: 'newsletter-op', op: 'send', id: 'Spring', ts: Date.now() },
  ]);
  await act(hers.page, 'syncNow');
  await expect
    .poll(() => hers.page.locator('#toast').textContent(), { timeout: 30_000 })
    .toContain('Phone asked to email the newsletter — ');
  expect(relay.account().sent).toEqual([]);
});

/** Another computer of hers, let in by the code of her phone and filled up by the first. */
async function pairedWith(phone: Phone, relay: LocalRelay, first: App): Promise<App> {
  const computer = await launch({ relay });
  const { family, events } = await stored(first);
  await computer.page.evaluate(
    async ([code, children]) => {
      const joined = await kinhaven.relay.pairAccept(code);
      if (!joined.ok) throw new Error(joined.error);
      await kinhaven.storage.set('family', children);
      await kinhaven.storage.set('config', { setupComplete: true });
    },
    [phone.pairingCode(), family] as const,
  );
  await computer.restart();
  await isLive(computer);
  await first.restart();
  await isLive(first);
  const shared = events.filter(({ text, title }) => !`${text} ${title}`.includes(SECRET)).length;
  await expect.poll(async () => (await stored(computer)).events.length, { timeout: 60_000 }).toBe(shared);
  return computer;
}

async function add({ page }: App, words: string): Promise<void> {
  await act(page, 'openComposer');
  await act(page, 'saveMoment', {}, { '.composer textarea': words });
}

async function correct({ page }: App, id: string, words: string): Promise<void> {
  await act(page, 'editEvent', { id });
  await act(page, 'saveEventEdit', {}, { '#eventText': words });
}

/** What the relay holds, each with who may see it. */
function media(relay: LocalRelay): string[] {
  return [...relay.account().media]
    .filter(([, { manifest }]) => manifest)
    .map(([key, { vis }]) => `${key} ${vis}`);
}

/** Until nothing more goes up. */
async function settled(relay: LocalRelay): Promise<void> {
  for (let before = -1; before !== relay.calls.length;) {
    before = relay.calls.length;
    await new Promise((resolve) => setTimeout(resolve, 2500));
  }
}

/** Every record that the phones know. */
async function named(phone: Phone): Promise<Set<string>> {
  const rows = new Set<string>();
  const visit = (part: unknown): void => {
    if (typeof part !== 'object' || part === null) return;
    if ('id' in part) rows.add(String(part.id));
    else Object.values(part).forEach(visit);
  };
  visit(await phone.readSnapshot());
  return rows;
}

async function captions(phone: Phone): Promise<string[]> {
  const { timeline = [] } = ((await phone.readSnapshot()) ?? {}) as { timeline?: { caption: string }[] };
  return timeline.map(({ caption }) => caption);
}
