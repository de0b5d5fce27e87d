import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { Moment } from '../../src/shared/document';
import { eachFile, FILES } from '../../src/shared/document/files';
import { writeSampleFamily } from '../../tools/sample-family';
import { launch } from './app';
import { isLive, localRelay, phoneOf, stored } from './family';

test(
  'after the disk has damaged the timeline the moments come back with their own photos, and none lies there twice',
  { timeout: 240_000 },
  async () => {
    const relay = await localRelay();
    const userData = mkdtempSync(join(tmpdir(), 'kh-family-'));
    onTestFinished(() => rmSync(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));
    const dataDir = join(userData, 'kinhaven-data');
    const { events } = await writeSampleFamily(dataDir, new Date(), 40);
    const app = await launch({ relay, userData });
    await isLive(app);
    const phone = await phoneOf(app, relay);
    const told = async () => JSON.stringify(await phone.readSnapshot());
    await expect.poll(told, { timeout: 60_000 }).toContain(events.at(-1)!.id);
    const own = new Map(events.map((moment) => [moment.id, shown(moment)]));
    const timeline = join(dataDir, 'events.json');

    for (const damage of [someBytes, theEnd]) {
      await app.close();
      const whole = readFileSync(timeline);
      const [left, unhurt] = damage(whole);
      writeFileSync(timeline, left);
      // What is still missing at the second start comes back from the phones.
      for (let start = 0; start < 2; start++) {
        await app.restart();
        await isLive(app);
      }
      const readable = [...own].filter(([id]) => id !== HURT && unhurt(id));
      expect(readable.length).toBeGreaterThan(20);
      const back = async () => (await stored(app)).events.map((moment) => [moment.id, shown(moment)]);
      await expect.poll(back, { timeout: 40_000 }).toEqual(expect.arrayContaining(readable));
      // Of what was hurt itself the phones’ copy is all there is.
      const copies = readable.map(([id]) => new RegExp(`phone-${id}(-px)?\\.`));
      expect(archived(dataDir).filter((name) => copies.some((copy) => copy.test(name)))).toEqual([]);
    }
  },
);

const HURT = 'moment-21';

type Damage = (whole: Buffer) => [left: Buffer, unhurt: (id: string) => boolean];

const someBytes: Damage = (whole) => {
  const at = whole.indexOf(`"id": "${HURT}"`);
  const left = Buffer.from(whole).fill(0, at + 20, at + 23);
  return [left, () => true];
};

const theEnd: Damage = (whole) => {
  const left = whole.subarray(0, Math.floor(whole.length * 0.6));
  const last = left.lastIndexOf('\n  {');
  return [left, (id) => left.subarray(0, last).includes(`"id": "${id}"`)];
};

/** The bytes of all that it shows. */
function shown(moment: Moment): string {
  const files: string[] = [];
  eachFile(FILES.moment, moment, (path) => void files.push(readFileSync(path, 'base64')));
  return files.join();
}

function archived(dataDir: string): string[] {
  const names = readdirSync(join(dataDir, 'archive'), { recursive: true, encoding: 'utf8' });
  return names.filter((name) => /\.\w+$/.test(name));
}
