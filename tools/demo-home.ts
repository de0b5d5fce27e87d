// The sample family in a folder: its relay, its first phone, and the computers that have joined it.

import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { joinFamily, openComputer, type Computer } from './demo-computer';
import { handOver } from './demo-handover';
import { exportIn, openDemoMemories, type Memories } from './demo-memories';
import { createDemoFamily, inviteFrom, phoneOf, sendCopy, type DemoFamily } from './demo-family';
import { openDemoRelay, type DemoRelay } from './demo-relay';
import type { MemoriesService } from './memories-service/server';
import type { Phone } from './phone';
import { testCertificate } from './relay/certificate';

/** Hannah's speaks for the family, Ben's is the other parent's, and the third keeps the archive. */
export type ComputerName = 'hannah' | 'ben' | 'archive';

const computers: Record<ComputerName, Pick<Computer, 'door' | 'place'> & { title: string }> = {
  hannah: { title: 'Hannah’s computer', door: 'own', place: '40,40' },
  ben: { title: 'Ben’s computer', door: 'coparent', place: '140,110' },
  archive: { title: 'The archive computer', door: 'archive', place: '240,180' },
};

export class DemoHome {
  readonly dir: string;
  readonly #say: (words: string) => void;
  readonly #apps = new Set<ChildProcess>();
  relay?: DemoRelay;
  #memories?: MemoriesService;

  constructor(dir: string, say: (words: string) => void) {
    this.dir = dir;
    this.#say = say;
  }

  /** Makes what is missing: the family, and these computers, which join it out of sight. */
  async setUp(names: readonly ComputerName[]): Promise<void> {
    mkdirSync(this.dir, { recursive: true });
    this.relay = await openDemoRelay(join(this.dir, 'relay'));
    const family = await this.#family(this.relay);
    for (const name of names) await this.#letIn(name, family, this.relay);
  }

  /** After that the phones lead the family, and Hannah's computer keeps its archive and brings its past in. */
  async handOver(memories: Memories): Promise<void> {
    this.#memories = await openDemoMemories(join(this.dir, 'memories'), memories);
    const computer = this.computerOf('hannah');
    const mark = join(computer.userData, 'handed-over');
    if (existsSync(mark)) return;
    this.#say('Hannah’s computer hands the family over to the phones, and brings in an export …');
    const home = join(this.dir, 'home');
    await exportIn(join(home, 'Downloads'), 'google', { photos: 12, parts: 1 });
    const env = { HOME: home, USERPROFILE: home };
    await handOver(this.open('hannah', true, env), computer);
    writeFileSync(mark, '');
  }

  computerOf(name: ComputerName): Computer {
    return { ...computers[name], userData: join(this.dir, name) };
  }

  open(name: ComputerName, hidden = false, more: Record<string, string> = {}): ChildProcess {
    // Nobody who tries the memories wants to wait for minutes between two of their parts.
    const env = { KINHAVEN_SNAP_PRESS_GAP_MS: '3000', ...more };
    const told = { settings: this.#memories?.settings, env };
    const app = openComputer({ ...this.computerOf(name), ...told }, this.relay!, hidden);
    this.#apps.add(app);
    app.once('exit', () => this.#apps.delete(app));
    return app;
  }

  async close(): Promise<void> {
    const ended = [...this.#apps].map((app) => once(app, 'exit'));
    for (const app of this.#apps) app.kill();
    await Promise.all(ended);
    await this.#memories?.close();
    await this.relay?.close();
  }

  async #family({ own }: DemoRelay): Promise<DemoFamily> {
    const known = familyIn(this.dir);
    if (known) return known;
    if (!own)
      throw new Error(`Another demo uses the port of this one’s relay. End it, or remove ${this.dir}.`);
    this.#say(
      'Hannah’s phone creates the family: two years of moments, calendar, lists, letters, health and mail …',
    );
    const family = await createDemoFamily(own, new Date());
    writeFileSync(familyFile(this.dir), JSON.stringify(family));
    return family;
  }

  /** The mark is written last: a computer without it has joined half-way at most. */
  async #letIn(name: ComputerName, family: DemoFamily, { certificate }: DemoRelay): Promise<void> {
    const computer = this.computerOf(name);
    const { userData, door } = computer;
    const mark = join(userData, 'joined');
    if (existsSync(mark)) return;
    this.#say(`${computers[name].title} joins the family …`);
    const phone = phoneOf(family, certificate);
    rmSync(userData, { recursive: true, force: true });
    await joinFamily(this.open(name, true), computer, {
      key: door === 'own' ? phone.pairingCode() : await inviteFrom(phone, door, family),
      name: 'Ben',
      sendCopy: () => sendCopy(phone, family),
      own: door === 'own' ? family.own : undefined,
      say: this.#say,
    });
    writeFileSync(mark, '');
  }
}

/** The first phone of the family that lives there; null when there is none yet. */
export async function phoneIn(dir: string): Promise<Phone | null> {
  const family = familyIn(dir);
  return family && phoneOf(family, (await testCertificate()).certificate);
}

function familyIn(dir: string): DemoFamily | null {
  const file = familyFile(dir);
  return existsSync(file) ? (JSON.parse(readFileSync(file, 'utf8')) as DemoFamily) : null;
}

function familyFile(dir: string): string {
  return join(dir, 'family.json');
}
