import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { KinhavenCensus } from '../../src/shared/census';
import type { Config, FamilyDocument } from '../../src/shared/document';
import type { Phone } from '../../tools/phone';
import { randomFrom } from '../../tools/sample-photos';
import { launch, sure, type App } from './app';
import {
  act,
  isLive,
  joinedBy,
  localRelay,
  phoneOf,
  SECRET,
  sorted,
  stored,
  writeFamilyWithSecrets,
} from './family';

type Work = () => unknown;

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
      const answer = await kinhaven.relay.flip({ flip } as never, { flip } as never, flip);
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
    // The co-parent deletes only what he made himself.
    if (!config.isCoParent || !_role)
      deeds.push(async () => {
        await act(page, 'deleteEventConfirm', { id });
        await sure(page);
      });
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

/** Without the secrets, and without what each computer notes for itself. */
function shared({ config, lists, ...document }: FamilyDocument): FamilyDocument {
  const { custom: _custom, ...listed } = lists ?? {};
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
