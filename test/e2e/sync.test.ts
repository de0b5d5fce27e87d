import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { KinhavenCensus } from '../../src/shared/census';
import type { Config, FamilyDocument } from '../../src/shared/document';
import { pairPhone, type NewInvite, type Phone } from '../../tools/phone';
import { startRelay, type LocalRelay } from '../../tools/relay/server';
import { writeSampleFamily } from '../../tools/sample-family';
import { randomFrom } from '../../tools/sample-photos';
import { launch, type App } from './app';

type Work = () => unknown;

/** Stands in everything that must stay where it is. */
const SECRET = 'SECRET';
/** Written by each computer for itself. */
const OWN_NOTES = new Set(['updatedAt', 'editedTs', 'owner', 'type', 'createdAt', 'created_ts', 'isSystem']);
const ava = { id: 'ava', name: 'Ava', dob: '2019-03-02', notes: 'Likes the sea' };
/** Several starts of the app in each, on machines that do other things too. */
const timeout = 240_000;
const home = { config: { setupComplete: true }, family: [ava] };

test(
  'a second parent’s new computer fills up with all that is shared, and stays up to date',
  { timeout },
  async () => {
    const relay = await localRelay();
    const userData = mkdtempSync(join(tmpdir(), 'kh-family-'));
    onTestFinished(() => rmSync(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));
    await writeFamilyWithSecrets(join(userData, 'kinhaven-data'));
    const hers = await launch({ relay, userData });
    await isLive(hers);
    const phone = await phoneOf(hers, relay);
    const his = await joinedBy(hers, relay);

    const inbox = (await phone.pull()).items;
    expect(inbox.length).toBeGreaterThan(100);
    expect(JSON.stringify([inbox, await stored(his)])).not.toContain(SECRET);
    await expect.poll(() => differences(hers, his)).toEqual([]);
    const photo = his.page.locator('.moment img').first();
    await expect
      .poll(() => photo.evaluate((image: HTMLImageElement) => image.naturalWidth))
      .toBeGreaterThan(9);

    // What she adds shows on his screen while he goes on typing.
    await his.page.locator('#nav-calendar').click();
    await his.page.getByLabel('Search events').pressSequentially('swim');
    await act(hers.page, 'addCalendarEventUI');
    await act(hers.page, 'saveCalendarEvent', {}, { '#calTitle': 'Ballet show' });
    await his.page.locator('#calendarCanvas').getByText('Ballet show').first().waitFor();
    await his.page.keyboard.type('ming');
    expect(await his.page.getByLabel('Search events').inputValue()).toBe('swimming');
  },
);

test(
  'whatever two computers and a phone do while networks fail and computers die ends up the same',
  { timeout },
  async () => {
    const relay = await localRelay();
    const hers = await launch({ relay, data: home });
    await isLive(hers);
    const his = await joinedBy(hers, relay);
    const phone = await phoneOf(hers, relay);

    const random = randomFrom(Number(process.env['KH_SEED'] ?? 7));
    const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)]!;
    const faults: Work[] = [
      () => relay.next('POST /v1/push', { status: 500 }),
      () => relay.next('POST /v1/push', { cutAnswerAt: 0 }),
      () => relay.next('GET /v1/pull', { cutAnswerAt: 5 }),
      () => relay.next('GET /v1/blob/*', { status: 503 }, 2),
      () => relay.next('GET /v1/blob/*', { cutAnswerAt: 20 }),
      () => relay.next('POST /v1/ack', { status: 500 }),
      () => relay.deliverAgain(),
      () => relay.dropSockets(),
    ];
    for (let step = 0; step < 60; step++) {
      if (random() < 0.3) pick(faults)();
      if (step % 25 === 24) await loseAndRestart(pick([hers, his]));
      const who = random();
      const deeds =
        who < 0.4
          ? await deedsOn(hers, `hers ${step}`, pick)
          : who < 0.8
            ? await deedsOn(his, `his ${step}`, pick)
            : deedsOfPhone(phone, `phone ${step}`, pick((await stored(hers)).events)?.id);
      await pick(deeds)();
      if (random() < 0.3) await hers.page.waitForTimeout(700);
    }

    relay.behave();
    const syncAndCompare = async () => {
      for (const { page } of [hers, his]) await act(page, 'syncNow');
      return differences(hers, his);
    };
    await expect.poll(syncAndCompare, { timeout: 30_000, interval: 2000 }).toEqual([]);
    const texts = async () => sorted((await stored(hers)).events.map(({ id, text }) => `${id} ${text}`));
    const onPhone = async () => {
      const { timeline } = (await phone.readSnapshot()) as { timeline: { id: string; caption: string }[] };
      return sorted(timeline.map(({ id, caption }) => `${id} ${caption}`));
    };
    await expect.poll(onPhone, { timeout: 15_000 }).toEqual(await texts());
  },
);

test(
  'the family’s archive, and the computer that handed the family to the phones, receive all and push nothing',
  { timeout },
  async () => {
    const relay = await localRelay();
    const hers = await launch({ relay, data: home });
    await isLive(hers);
    const phone = await phoneOf(hers, relay);
    await phone.addMoment({ text: 'from the phone' });
    const add = async ({ page }: App, words: string) => {
      await act(page, 'openComposer');
      await act(page, 'saveMoment', {}, { '.composer textarea': words });
    };
    await add(hers, 'from her computer');
    const archive = await joinedBy(hers, relay, await phone.invite('archive'), { archiveMachine: true });
    await expect.poll(() => differences(hers, archive), { timeout: 30_000 }).toEqual([]);

    await hers.page.evaluate(async () => {
      const flip = Date.now();
      const answer = await kinhaven.relay.flip({ flip }, { flip }, flip);
      if (!answer.ok) throw new Error(answer.error);
      const config = (await kinhaven.storage.get('config')) as Config;
      await kinhaven.storage.set('config', { ...config, archiveMachine: true });
    });
    await hers.restart();
    await isLive(hers);
    relay.calls.length = 0;
    for (const app of [hers, archive]) await add(app, 'of this computer');
    await phone.addMoment({ text: 'after the handover' });
    for (const app of [hers, archive])
      await expect
        .poll(async () => sorted((await stored(app)).events.map(({ text }) => text ?? '')))
        .toEqual(['after the handover', 'from her computer', 'from the phone', 'of this computer']);
    // They may offer what was added there by hand, and write neither the mailbox nor what the phones read.
    const written = relay.calls.filter(
      ({ method, path, headers }) =>
        method !== 'GET' &&
        /^\/v1\/(push|snapshot|state)/.test(path) &&
        headers['x-device-id'] !== phone.deviceId,
    );
    expect(written).toEqual([]);
  },
);

test('power cuts in the middle of a pass lose nothing that was received, and double nothing', async () => {
  const relay = await localRelay();
  const hers = await launch({ relay, data: home });
  await isLive(hers);
  const phone = await phoneOf(hers, relay);
  const sent: string[] = [];
  for (const wait of [100, 300, 500, 700]) {
    for (const text of [`${wait} a`, `${wait} b`, `${wait} c`]) {
      sent.push(text);
      await phone.addMoment({ text });
    }
    await hers.page.waitForTimeout(wait);
    await hers.kill();
    await hers.restart();
    await isLive(hers);
  }
  await expect
    .poll(async () => sorted((await stored(hers)).events.map(({ text }) => text ?? '')))
    .toEqual(sorted(sent));
});

async function localRelay(): Promise<LocalRelay> {
  const relay = await startRelay();
  onTestFinished(() => relay.close());
  return relay;
}

async function isLive({ page }: App): Promise<void> {
  page.on('dialog', (dialog) => void dialog.accept().catch(() => undefined));
  await page.getByText('synced · relay · live').waitFor();
}

async function phoneOf({ page }: App, relay: LocalRelay): Promise<Phone> {
  const answer = await page.evaluate(() => kinhaven.relay.pairGenerate());
  if (!answer.ok) throw new Error(answer.error);
  const phone = await pairPhone(answer.code, relay.certificate);
  await phone.pull();
  return phone;
}

/** The second parent's computer, let in by the first and filled up. */
async function joinedBy(
  first: App,
  relay: LocalRelay,
  invite?: NewInvite,
  place: Partial<Config> = { isCoParent: true },
): Promise<App> {
  const second = await launch({ relay });
  const { inviteId, accessCode } = invite ?? (await inviteOf(first));
  await second.page.evaluate(
    async ([id, code, config]) => {
      const joined = await kinhaven.relay.inviteAccept(id, code);
      if (!joined.ok) throw new Error(joined.error);
      await kinhaven.storage.set('family', joined.kids);
      await kinhaven.storage.set('config', { setupComplete: true, ...config });
    },
    [inviteId, accessCode, place] as const,
  );
  await second.restart();
  await isLive(second);
  // It looks for newcomers when it starts, and then every few minutes.
  await first.restart();
  await isLive(first);
  const { family } = await stored(first);
  await expect.poll(async () => (await stored(second)).family, { timeout: 30_000 }).toEqual(family);
  return second;
}

async function inviteOf({ page }: App) {
  const invite = await page.evaluate(() => kinhaven.relay.inviteGenerate(null));
  if (!invite.ok) throw new Error(invite.error);
  return invite;
}

/** A power cut, but not in the very moment in which somebody changes something there. */
async function loseAndRestart(app: App): Promise<void> {
  await app.page.waitForTimeout(1500);
  await app.kill();
  await app.restart();
  await isLive(app);
}

async function deedsOn(app: App, words: string, pick: <T>(list: readonly T[]) => T): Promise<Work[]> {
  const { page } = app;
  const { events, calendar, config } = await stored(app);
  const deeds: Work[] = [
    async () => {
      await act(page, 'openComposer');
      await act(page, 'saveMoment', {}, { '.composer textarea': words });
    },
    async () => {
      await act(page, 'addCalendarEventUI');
      await act(page, 'saveCalendarEvent', {}, { '#calTitle': words });
    },
  ];
  if (calendar.events.length) {
    const { id } = pick(calendar.events);
    deeds.push(
      () => act(page, 'deleteCalRow', { id }),
      async () => {
        await act(page, 'openCalEvent', { eventId: id });
        await act(page, 'saveCalendarEvent', {}, { '#calTitle': words });
      },
    );
  }
  if (events.length) {
    const { id, _role } = pick(events);
    // What concerns the whole family's health is each parent's own.
    const folder = pick(['', 'gallery', 'letters', 'timeline']);
    const caption = async () => {
      await act(page, 'editEvent', { id });
      await act(page, 'saveEventEdit', {}, { '.dialog textarea': words });
    };
    deeds.push(caption, caption, async () => {
      await act(page, 'openSaveToFolder', { id });
      await act(page, 'saveEventToFolder', { folder });
    });
    // The second parent deletes only what she made herself.
    if (!config.isCoParent || !_role) deeds.push(() => act(page, 'deleteEventConfirm', { id }));
  }
  return deeds;
}

function deedsOfPhone(phone: Phone, words: string, eventId: string | undefined): Work[] {
  const ts = Date.now();
  const item = { id: `todo ${ts % 5}`, listId: 'chores', text: words, updatedAt: ts };
  const op = { id: `op-${ts}`, ts };
  const moment = { id: `phone-${ts}`, ts: new Date(ts).toISOString(), addedAt: ts, text: words };
  // A phone, too, sends again what it got no answer for.
  const sent = (send: () => Promise<unknown>) => () => send().catch(send).catch(send);
  return [
    sent(() => phone.addMoment(moment)),
    ...(eventId ? [sent(() => phone.push([{ ...op, kind: 'event-cap', eventId, text: words }]))] : []),
    sent(() => phone.push([{ ...op, kind: 'list-op', domain: 'todo', op: 'item', item }])),
    sent(() => phone.push([{ ...op, kind: 'list-op', domain: 'todo', op: 'del', itemId: item.id }])),
  ];
}

/** Fills fields and presses a control of that name, whichever view is open. */
async function act(
  page: Page,
  name: string,
  data: Record<string, string> = {},
  fields: Record<string, string> = {},
): Promise<void> {
  await page.evaluate(
    ([action, details, filled]) => {
      for (const [selector, value] of Object.entries(filled)) {
        const field = document.querySelector<HTMLInputElement>(selector);
        // Another device has deleted it in the meantime.
        if (!field) return;
        field.value = value;
      }
      const button = document.createElement('button');
      Object.assign(button.dataset, details, { do: action });
      document.body.append(button);
      button.click();
      button.remove();
    },
    [name, data, fields] as const,
  );
}

/** What is on the computer's disk. */
async function stored({ page }: App): Promise<FamilyDocument> {
  const records = await page.evaluate(async () => {
    const keys = ['config', 'family', 'events', 'people', 'lists', 'lettersCards', 'memory'];
    const read = await Promise.all(keys.map(async (key) => [key, await kinhaven.storage.get(key)]));
    return { ...Object.fromEntries(read), calendar: await kinhaven.calendar.get() };
  });
  return { ...records, events: records.events ?? [] } as FamilyDocument;
}

/** What one of the two computers has and the other hasn't, of all that is shared. */
async function differences(one: App, two: App): Promise<string[]> {
  const [his, hers] = [shared(await stored(one)), shared(await stored(two))];
  const [before, after] = [his, hers].map((document) =>
    KinhavenCensus.censusOf(document, { view: 'authority', lists: document.lists }),
  );
  const { classes, media } = KinhavenCensus.compareCensus(before, after);
  const words = ({ events, calendar }: FamilyDocument) =>
    sorted([
      ...events.map(({ text }) => text ?? ''),
      ...calendar.events.map(({ title }) => title ?? ''),
    ]).join();
  return [
    ...classes.flatMap(({ name, lost, gained, changed }) =>
      Object.entries({ lost, gained, changed }).flatMap(([what, ids]) =>
        ids.map((id) => `${name} ${what} ${id}`),
      ),
    ),
    ...(media?.blocking ? ['media'] : []),
    ...(words(his) === words(hers) ? [] : ['words']),
  ];
}

function sorted(words: readonly string[]): string[] {
  return words.toSorted((a, b) => a.localeCompare(b));
}

/** Without the secrets, and without what each computer notes for itself. */
function shared({ config, lists, ...document }: FamilyDocument): FamilyDocument {
  const { wishlist: _wishlist, custom: _custom, ...listed } = lists ?? {};
  const told = JSON.stringify({ ...document, lists: listed, config: { folders: config.folders } });
  return JSON.parse(told, (field, value: unknown) => {
    if (OWN_NOTES.has(field)) return undefined;
    // Without the gaps that secrets have left.
    if (Array.isArray(value)) return value.filter(() => true);
    const isSecret = Object.values(value ?? {}).some(
      (each) => typeof each === 'string' && each.includes(SECRET),
    );
    return typeof value === 'object' && isSecret ? undefined : value;
  }) as FamilyDocument;
}

/** The sample family, with everything marked that she keeps to herself or to this computer. */
async function writeFamilyWithSecrets(dataDir: string): Promise<void> {
  mkdirSync(dataDir, { recursive: true });
  const { config, events, calendar, lists, lettersCards } = await writeSampleFamily(dataDir, new Date(), 40);
  const mark = (records: readonly object[], field: string, isSecret: (record: any) => boolean) => {
    for (const record of records.filter(isSecret)) Object.assign(record, { [field]: `${SECRET} of hers` });
  };
  const isPrivate = ({ scope }: { scope?: string }) => scope === 'private';
  config.folderReach = { f_beach: 'local' };
  mark(config.folders!, 'name', ({ id }) => id === 'f_later');
  mark(events, 'text', ({ folderId }) => ['f_later', 'f_beach'].includes(folderId));
  mark(events, 'title', (moment) => moment.type === 'health-record' && isPrivate(moment));
  const privateLists = [...lists.todo.lists, ...lists.shopping.cats].filter(isPrivate).map(({ id }) => id);
  const isListedPrivately = ({ listId, catId }: { listId?: string; catId?: string }) =>
    privateLists.includes(listId ?? catId ?? '');
  const dates = lists.todo.items.filter(isListedPrivately).map(({ calEventId }) => calEventId);
  mark([...lists.todo.lists, ...lists.shopping.cats], 'name', isPrivate);
  mark([...lists.todo.items, ...lists.shopping.items], 'text', isListedPrivately);
  mark(lists.notes.items, 'text', isPrivate);
  mark(calendar.events, 'title', (event) => isPrivate(event) || dates.includes(event.id));
  mark(Object.values(lettersCards.folders), 'name', isPrivate);
  mark(Object.values(lettersCards.items), 'text', isPrivate);
  for (const [key, record] of Object.entries({ config, events, calendar, lists, lettersCards }))
    writeFileSync(join(dataDir, `${key}.json`), JSON.stringify(record));
}
