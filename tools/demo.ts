// Shows the app with a family in it. The family lives on a relay on this computer and was made by a scripted phone; the
// app joins it as a parent's does.
//
//   --second           opens the other parent's computer too
//   --archive          opens the computer that keeps the archive too
//   --handed-over      opens another family, whose computer has handed it over to the phones and brings its past in
//   --memories=KIND    how the memories are that wait there: see demo-memories.ts
//   photo [caption]    opens nothing: the phone takes a picture

import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { isRunning } from '../src/host/core/private-file';
import { takePhoto } from './demo-events';
import { DemoHome, phoneIn, type ComputerName } from './demo-home';
import { memoriesNamed } from './demo-memories';
import { watchPost } from './relay/post-folder';

const flags = process.argv.slice(2).filter((word) => word.startsWith('--'));
const isHandedOver = flags.includes('--handed-over');
const demo = join(import.meta.dirname, '..', '..', '.demo');
const dir = isHandedOver ? join(demo, 'handed-over') : demo;
const post = join(dir, 'mail');
const lock = join(dir, 'setting-up');
const setUpMs = 10 * 60_000;

const home = new DemoHome(dir, console.log);
let stopping: Promise<never> | undefined;

const [first, ...words] = process.argv.slice(2).filter((word) => !word.startsWith('--'));
if (first === 'photo') process.exit(await letPhoneTake(words.join(' ')));
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void stop(0));
endWithParents();
mkdirSync(dir, { recursive: true });
try {
  const names: ComputerName[] = ['hannah'];
  if (flags.includes('--second')) names.push('ben');
  if (flags.includes('--archive')) names.push('archive');
  const memories = flags.find((flag) => flag.startsWith('--memories='))?.split('=')[1];
  await alone(async () => {
    await home.setUp(names);
    if (isHandedOver) await home.handOver(memoriesNamed(memories));
  });
  watchPost(post, () => home.relay?.own);
  if (isHandedOver)
    console.log(`In “Reclaim your data” (Settings)
- Snapchat has an export for the family: any name and password sign in;
- an import of photos waits to be sent to the phones.`);
  console.log(`Opening Kinhaven. Meanwhile
- the phone takes a picture when you say, elsewhere: npm run demo -- photo [caption]${isHandedOver ? ' --handed-over' : ''}
- a mail file (.eml) put into ${post} reaches the family; what it sends lies in ${join(post, 'sent')}.
The family lives in ${dir}; remove that folder to begin again.`);
  await Promise.all(names.map((name) => once(home.open(name), 'exit')));
  await stop(0);
} catch (error) {
  // What is cut off by the end of the demo fails too.
  if (!stopping) console.error(error);
  await stop(1);
}

/** Answers the exit code. */
async function letPhoneTake(caption: string): Promise<number> {
  try {
    const phone = await phoneIn(dir);
    if (!phone) throw new Error('there is no family yet');
    await takePhoto(phone, caption);
    console.log('The moment is on its way; its picture follows within a minute.');
    return 0;
  } catch (error) {
    console.error(`The phone reaches nobody (${(error as Error).message}). Is the demo open?`);
    return 1;
  }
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
  await home.close();
  process.exit(code);
}
