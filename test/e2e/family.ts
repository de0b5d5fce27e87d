// A family's computers and phone in a test: how they join, what is done on them, and what they hold.

import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished } from 'vitest';
import type { Config, FamilyDocument } from '../../src/shared/document';
import { pairPhone, type NewInvite, type Phone } from '../../tools/phone';
import { startRelay, type LocalRelay, type RelayOptions } from '../../tools/relay/server';
import { writeSampleFamily } from '../../tools/sample-family';
import { launch, type App } from './app';

/** Stands in everything that must stay where it is. */
export const SECRET = 'SECRET';

export async function localRelay(options?: RelayOptions): Promise<LocalRelay> {
  const relay = await startRelay(options);
  onTestFinished(() => relay.close());
  return relay;
}

export async function isLive({ page }: App): Promise<void> {
  await page.getByText('synced · relay · live').waitFor();
}

export async function phoneOf({ page }: App, relay: LocalRelay): Promise<Phone> {
  const answer = await page.evaluate(() => kinhaven.relay.pairGenerate());
  if (!answer.ok) throw new Error(answer.error);
  const phone = await pairPhone(answer.code, relay.certificate);
  await phone.pull();
  return phone;
}

/** The second parent's computer, let in by the first and filled up. */
export async function joinedBy(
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
  await expect.poll(async () => (await stored(second)).family, { timeout: 30_000 }).toMatchObject(family);
  return second;
}

async function inviteOf({ page }: App) {
  const invite = await page.evaluate(() => kinhaven.relay.inviteGenerate(null));
  if (!invite.ok) throw new Error(invite.error);
  return invite;
}

/** The family's phones take over, and this computer keeps the archive. */
export async function handOver(app: App): Promise<void> {
  await app.page.evaluate(async () => {
    const flip = Date.now();
    const answer = await kinhaven.relay.flip({ flip } as never, { flip } as never, flip);
    if (!answer.ok) throw new Error(answer.error);
    const config = (await kinhaven.storage.get('config')) as Config;
    await kinhaven.storage.set('config', { ...config, archiveMachine: true });
  });
  await app.restart();
  await isLive(app);
}

/** Fills fields and presses a control of that name, whichever view is open. */
export async function act(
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
export async function stored({ page }: App): Promise<FamilyDocument> {
  const records = await page.evaluate(async () => {
    const keys = ['config', 'family', 'events', 'people', 'lists', 'lettersCards', 'memory'];
    const read = await Promise.all(keys.map(async (key) => [key, await kinhaven.storage.get(key)]));
    return { ...Object.fromEntries(read), calendar: await kinhaven.calendar.get() };
  });
  return { ...records, events: records.events ?? [] } as FamilyDocument;
}

export function sorted(words: readonly string[]): string[] {
  return words.toSorted((a, b) => a.localeCompare(b));
}

/** The sample family, with everything marked that she keeps to herself or to this computer. */
export async function writeFamilyWithSecrets(dataDir: string): Promise<void> {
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
