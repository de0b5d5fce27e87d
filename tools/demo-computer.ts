// A computer of the sample family: the app on a data folder of its own. At first it joins as a parent's does, by the phone's
// code or through a door of the welcome screen, with nobody watching.

import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { chromium, type Browser, type BrowserContext, type Page } from 'playwright-core';
import type {} from '../src/renderer/core/kinhaven';
import type { LettersCards, Moment } from '../src/shared/document';
import type { Settings } from '../src/shared/settings';
import type { OwnRecords } from './demo-family';
import type { DemoRelay } from './demo-relay';
import type { NewInvite } from './phone';

export interface Computer {
  userData: string;
  /** `own`: that of the parent whose phone it is, which speaks for the family. The others are let in by an invite. */
  door: 'own' | 'archive' | 'coparent';
  /** Where its window begins, so that two don't hide each other. */
  place: string;
  /** What its app is told beside the family's relay. */
  settings?: Partial<Settings>;
  env?: Record<string, string>;
}

export interface Joining {
  /** The phone's pairing code for its parent's own computer. */
  key: NewInvite | string;
  /** The parent's first name, which a newcomer is asked for. */
  name: string;
  /** Sends what the family shares. */
  sendCopy: () => Promise<void>;
  /** What nobody can send. */
  own?: OwnRecords;
  say: (words: string) => void;
}

const stepMs = 30_000;
/** A busy machine takes its time. */
const openMs = 60_000;
const arrivalMs = 180_000;

/** Ends with the process that started it, however that ends. */
const leash =
  'const parent = process.ppid;' +
  'const isGone = () => { try { process.kill(parent, 0); return process.ppid !== parent } catch { return true } };' +
  "setInterval(() => isGone() && process.emit('SIGTERM'), 500).unref()";

export function openComputer(
  { userData, place, settings: own, env: more }: Computer,
  { url, file, spki }: DemoRelay,
  hidden = false,
): ChildProcess {
  const { KINHAVEN_BROWSER_FLAGS = '', KINHAVEN_SETTINGS = '{}', ...env } = { ...process.env, ...more };
  const given = JSON.parse(KINHAVEN_SETTINGS) as Partial<Settings>;
  const settings = { ...given, ...own, defaultRelay: url, shareHost: url };
  const flags = `${KINHAVEN_BROWSER_FLAGS} --window-position=${place} --ignore-certificate-errors-spki-list=${spki}`;
  const main = join(import.meta.dirname, '..', 'main.js');
  if (hidden) rmSync(portFile(userData), { force: true });
  return spawn(process.execPath, ['--import', `data:text/javascript,${encodeURIComponent(leash)}`, main], {
    stdio: hidden ? ['ignore', 'pipe', 'pipe'] : 'inherit',
    env: {
      ...env,
      KINHAVEN_USER_DATA: userData,
      KINHAVEN_SETTINGS: JSON.stringify(settings),
      KINHAVEN_BROWSER_FLAGS: flags,
      NODE_EXTRA_CA_CERTS: file,
      ...(hidden && { KINHAVEN_HEADLESS: '1', KINHAVEN_TEST_PORT: '1' }),
    },
  });
}

/** Lets the computer join and waits until the whole family has arrived on it; `app` runs it out of sight. */
export async function joinFamily(app: ChildProcess, computer: Computer, joining: Joining): Promise<void> {
  await outOfSight(app, computer, async (page) => {
    const { key, own } = joining;
    if (typeof key === 'string') await enterByCode(page, key, own);
    else await enterByDoor(page, computer.door, key, joining.name);
    await joining.sendCopy();
    // A page that starts looks at once for what has come, photos included.
    await page.reload();
    await arrival(page, joining.say);
    if (own) await addOwnRecords(page, own);
  });
}

/** Does something on a computer that nobody sees, and ends its app as a person would. */
export async function outOfSight(
  app: ChildProcess,
  computer: Computer,
  act: (page: Page) => Promise<void>,
): Promise<void> {
  const printed: string[] = [];
  for (const stream of [app.stdout, app.stderr])
    stream?.setEncoding('utf8').on('data', (text: string) => printed.push(text));
  try {
    const { browser, page } = await driveComputer(app, computer);
    await act(page);
    const session = await browser.newBrowserCDPSession();
    await Promise.all([once(app, 'exit'), session.send('Browser.close').catch(() => undefined)]);
  } catch (error) {
    app.kill();
    const last = printed.join('').trim().split('\n').slice(-20).join('\n');
    throw new Error(`${computer.userData} could not be set up. The app printed:\n${last}`, { cause: error });
  }
}

export interface Driven {
  browser: Browser;
  page: Page;
  /** What the browser wrote of where it listens; each start writes another. */
  port: string;
}

/** The page of a computer that runs out of sight, to be used as a parent would. `app` is null when it has started itself. */
export async function driveComputer(
  app: ChildProcess | null,
  { userData }: Pick<Computer, 'userData'>,
  before = '',
): Promise<Driven> {
  const port = await portOf(app, userData, before);
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${parseInt(port, 10)}`);
  return { browser, page: await pageOf(browser.contexts()[0]!), port };
}

/** Presses a control with this data, whichever view is open. */
export async function press(page: Page, data: Record<string, string>): Promise<void> {
  await page.evaluate((dataset) => {
    const button = document.createElement('button');
    Object.assign(button.dataset, dataset);
    document.body.append(button);
    button.click();
    button.remove();
  }, data);
}

export function portFile(userData: string): string {
  return join(userData, 'window', 'DevToolsActivePort');
}

async function portOf(app: ChildProcess | null, userData: string, before: string): Promise<string> {
  const file = portFile(userData);
  for (const end = Date.now() + openMs; Date.now() < end && !(app && hasEnded(app)); await wait(25)) {
    const port = existsSync(file) && readFileSync(file, 'utf8');
    if (port && port !== before && (await showsApp(port))) return port;
  }
  throw new Error('The app opened no window.');
}

export function hasEnded(app: ChildProcess): boolean {
  return app.exitCode !== null || app.signalCode !== null;
}

/** A window that somebody connects to while it is on its way to the app's page crashes now and then. */
async function showsApp(port: string): Promise<boolean> {
  const list = await fetch(`http://127.0.0.1:${parseInt(port, 10)}/json/list`).catch(() => null);
  return (await list?.text())?.includes('/renderer/index.html') ?? false;
}

async function pageOf(context: BrowserContext): Promise<Page> {
  const isApp = (page: Page) => page.url().includes('/renderer/index.html');
  context.setDefaultTimeout(stepMs);
  while (!context.pages().some(isApp))
    await (context.pages()[0]?.waitForEvent('framenavigated') ?? context.waitForEvent('page'));
  return context.pages().find(isApp)!;
}

/** Without an account of its own in between, which would be the newest on the relay. */
async function enterByCode(page: Page, code: string, own?: OwnRecords): Promise<void> {
  const answer = await page.evaluate((pasted) => kinhaven.relay.pairAccept(pasted), code);
  if (!answer.ok) throw new Error(answer.error);
  if (own) await addOwnRecords(page, own);
}

async function enterByDoor(page: Page, door: string, invite: NewInvite, name: string): Promise<void> {
  await page.locator(`[data-do=openJoinDoor][data-door=${door}]`).click();
  await page.locator('#joinInviteId').fill(invite.joinUrl);
  await page.locator('#joinAccessCode').fill(invite.accessCode);
  await page.locator('#joinSubmitBtn').click();
  const problem = page.locator('#s-join-family .error:not(:empty)');
  const skip = page.getByRole('button', { name: 'Skip' });
  await skip.or(problem).waitFor();
  if (await problem.isVisible()) throw new Error(await problem.innerText());
  await skip.click();
  if (door !== 'coparent') return;
  await page.getByPlaceholder('Your first name').fill(name);
  await page.getByRole('button', { name: 'Save' }).click();
}

/** Settles once the page has taken in all that was sent and every photo lies on this computer's disk. */
async function arrival(page: Page, say: (words: string) => void): Promise<void> {
  let told = 0;
  for (const end = Date.now() + arrivalMs; Date.now() < end; await wait(400)) {
    const { isAllIn, events, letters } = await page.evaluate(async () => ({
      isAllIn: await kinhaven.relay.pull().then((answer) => answer.ok && answer.pulled === 0),
      events: (await kinhaven.storage.get('events')) as Moment[] | null,
      letters: (await kinhaven.storage.get('lettersCards')) as LettersCards | null,
    }));
    const records: Moment[] = [...(events ?? []), ...Object.values(letters?.items ?? {})];
    const shown = records.filter(
      ({ photo, video, _photoRef, _videoRef }) => photo || video || _photoRef || _videoRef,
    );
    const photos = shown.length;
    const missing = shown.filter(({ photo, video }) => typeof (video ?? photo) !== 'string').length;
    if (isAllIn && photos && !missing) return;
    const here = photos - missing;
    if (here > told + 9) say(`  ${(told = here)} of ${photos} photos have arrived.`);
  }
  throw new Error('The family did not arrive in time.');
}

async function addOwnRecords(page: Page, { calendar, ...records }: OwnRecords): Promise<void> {
  const keys = Object.keys(records) as (keyof typeof records)[];
  // The page may still save what it held over them, and is then asked again.
  for (let tries = 0; tries < 3; tries++) {
    const held = await page.evaluate(
      async (names) => Promise.all(names.map((name) => kinhaven.storage.get(name))),
      keys,
    );
    const lacking = keys
      .map((key, i) => ({ key, held: held[i], whole: withMissing(held[i], records[key]) }))
      .filter((store) => JSON.stringify(store.held) !== JSON.stringify(store.whole));
    if (!lacking.length) return;
    await page.evaluate(
      async ([events, stores]) => {
        for (const event of events) await kinhaven.calendar.upsertEvent(event);
        for (const { key, whole } of stores) await kinhaven.storage.set(key, whole as never);
      },
      [calendar, lacking] as const,
    );
    await page.reload();
  }
}

/** What is held stays as it is, and gets what it lacks: fields, and records of a list by their ids. */
function withMissing(held: unknown, wanted: unknown): unknown {
  if (Array.isArray(held) && Array.isArray(wanted)) {
    const known = new Set(held.map((each: { id?: string }) => each?.id));
    return [...held, ...wanted.filter((each: { id?: string }) => each?.id && !known.has(each.id))];
  }
  if (held && wanted && typeof held === 'object' && typeof wanted === 'object') {
    const added = Object.entries(wanted).map(([key, value]) => [
      key,
      withMissing((held as Record<string, unknown>)[key], value),
    ]);
    return { ...held, ...Object.fromEntries(added) };
  }
  return held ?? wanted;
}
