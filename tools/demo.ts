// Shows the app with a family in it. The family lives on a relay on this computer and was made by a scripted phone; the
// app joins it as a parent's does. `--second` opens the other parent's computer beside the first, `--archive` one that keeps
// the family's archive.

import { spawnSync, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { joinFamily, openComputer, type Computer } from './demo-computer';
import { createDemoFamily, inviteFrom, phoneOf, sendCopy, type DemoFamily } from './demo-family';
import { openDemoRelay, type DemoRelay } from './demo-relay';
import { watchPost } from './relay/post-folder';

const home = join(import.meta.dirname, '..', '..', '.demo');
const familyFile = join(home, 'family.json');
const post = join(home, 'mail');
const lock = join(home, 'setting-up');
const setUpMs = 10 * 60_000;
const hannah: Computer = { userData: join(home, 'hannah'), door: 'own', place: '40,40' };
const ben: Computer = { userData: join(home, 'ben'), door: 'coparent', place: '140,110' };
const archive: Computer = { userData: join(home, 'archive'), door: 'archive', place: '240,180' };

const JOINS = {
  own: 'This computer joins the family by the code of Hannah’s phone',
  coparent: 'Ben’s computer joins the family by an invite from the phone',
  archive: 'The computer that keeps the family’s archive joins by an invite from the phone',
};

const apps = new Set<ChildProcess>();
let relay: DemoRelay | undefined;
let stopping: Promise<never> | undefined;

for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void stop(0));
endWithParents();
mkdirSync(home, { recursive: true });
try {
  const isAsked = (option: string) => process.argv.includes(option);
  const computers = [hannah, isAsked('--second') && ben, isAsked('--archive') && archive].filter(
    (each) => !!each,
  );
  await alone(async () => {
    relay = await openDemoRelay(join(home, 'relay'));
    const family = await familyOn(relay);
    for (const computer of computers) if (!isReady(computer)) await prepare(computer, family, relay);
  });
  console.log(`Opening Kinhaven. The family lives in ${home}; remove that folder to begin again.`);
  watchPost(post, () => relay?.own);
  console.log(
    `A mail file (.eml) put into ${post} reaches the family; what it sends lies in ${join(post, 'sent')}.`,
  );
  await Promise.all(computers.map((computer) => once(open(computer, false), 'exit')));
  await stop(0);
} catch (error) {
  // What is cut off by the end of the demo fails too.
  if (!stopping) console.error(error);
  await stop(1);
}

async function familyOn(own: DemoRelay): Promise<DemoFamily> {
  if (existsSync(familyFile)) return JSON.parse(readFileSync(familyFile, 'utf8')) as DemoFamily;
  if (!own.own) throw new Error(`Another demo uses the port of this one’s relay. End it, or remove ${home}.`);
  console.log(
    'Hannah’s phone creates the family: two years of moments, calendar, lists, letters, health and mail …',
  );
  const family = await createDemoFamily(own.own, new Date());
  writeFileSync(familyFile, JSON.stringify(family));
  return family;
}

/** The mark is written last: a computer without it has joined half-way at most. */
function isReady({ userData }: Computer): boolean {
  return existsSync(join(userData, 'joined'));
}

async function prepare(computer: Computer, family: DemoFamily, { certificate }: DemoRelay): Promise<void> {
  const { door } = computer;
  console.log(`${JOINS[door]} …`);
  const phone = phoneOf(family, certificate);
  rmSync(computer.userData, { recursive: true, force: true });
  await joinFamily(open(computer, true), computer, {
    key: door === 'own' ? phone.pairingCode() : await inviteFrom(phone, door, family),
    name: 'Ben',
    sendCopy: () => sendCopy(phone, family),
    own: door === 'own' ? family.own : undefined,
    say: console.log,
  });
  writeFileSync(join(computer.userData, 'joined'), '');
}

function open(computer: Computer, hidden: boolean): ChildProcess {
  const app = openComputer(computer, relay!, hidden);
  apps.add(app);
  app.once('exit', () => apps.delete(app));
  return app;
}

/** One demo at a time sets things up; others that start meanwhile wait for it. */
async function alone(work: () => Promise<void>): Promise<void> {
  for (let told = false; !take(lock); told = true) {
    if (!told) console.log('Another demo is being set up; this one waits for it …');
    await wait(500);
  }
  await work();
  rmSync(lock);
}

function take(file: string): boolean {
  if (isLeft(file)) rmSync(file, { force: true });
  try {
    writeFileSync(file, String(process.pid), { flag: 'wx' });
    return true;
  } catch {
    return false;
  }
}

/** Whoever made it was cut off. After a restart of the computer its number can be another program's. */
function isLeft(file: string): boolean {
  try {
    const isOld = statSync(file).mtimeMs < Date.now() - setUpMs;
    return isOld || !isRunning(Number(readFileSync(file, 'utf8')));
  } catch {
    return false;
  }
}

function isRunning(id: number): boolean {
  try {
    return process.kill(id, 0);
  } catch {
    return false;
  }
}

/** Whatever ends the command ends what it started. Who ends `npm` leaves the two processes between it and this one alive. */
function endWithParents(): void {
  const parents = () => {
    const second = parentOf(process.ppid);
    return [process.ppid, second, parentOf(second), isRunning(process.ppid)].join();
  };
  const atStart = parents();
  setInterval(() => {
    if (parents() !== atStart) void stop(0);
  }, 1000).unref();
}

/** 0 where the system doesn't say. */
function parentOf(id: number): number {
  try {
    const status = readFileSync(`/proc/${id}/stat`, 'utf8');
    return Number(status.slice(status.lastIndexOf(')')).split(' ')[2]);
  } catch {
    return Number(spawnSync('ps', ['-o', 'ppid=', '-p', String(id)], { encoding: 'utf8' }).stdout) || 0;
  }
}

function stop(code: number): Promise<never> {
  return (stopping ??= end(code));
}

async function end(code: number): Promise<never> {
  const ended = [...apps].map((app) => once(app, 'exit'));
  for (const app of apps) app.kill();
  await Promise.all(ended);
  await relay?.close();
  process.exit(code);
}
