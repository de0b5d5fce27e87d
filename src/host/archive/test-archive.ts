// A host over a folder of its own, for tests of the archive.

import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fakeShell, type Answers } from '../../shell/fake';
import { defaultSettings } from '../../shared/settings';
import type { Host } from '../core/host';
import { createArchive, type Archive } from './archive';
import type { Disk } from './library';
import type { Run } from './mac-tools';

export interface TestArchive {
  archive: Archive;
  /** Asks as the page does. */
  ask: Archive['channels'];
  host: Host;
  /** A folder for files that the family has outside the archive. */
  outside: string;
  events: unknown[];
  log: unknown[];
  readonly remove: () => void;
}

export interface TestOptions extends Partial<Pick<Host, 'platform' | 'now'>>, Disk {
  shell?: Answers;
  run?: Run;
  /** The folder of an earlier one, as after a restart. */
  root?: string;
}

export function testArchive(options: TestOptions = {}): TestArchive {
  const root = options.root ?? mkdtempSync(join(tmpdir(), 'kh-archive-'));
  const dataDir = join(root, 'user', 'kinhaven-data');
  const outside = join(root, 'outside');
  for (const folder of [dataDir, outside]) mkdirSync(folder, { recursive: true });
  const [events, log]: unknown[][] = [[], []];
  const host: Host = {
    dataDir,
    userDataDir: join(root, 'user'),
    platform: options.platform ?? 'linux',
    version: '0',
    settings: defaultSettings,
    shell: fakeShell(options.shell),
    now: options.now ?? (() => Date.UTC(2026, 5, 1)),
    log: (...entry) => void log!.push(entry),
    emit: (...event) => void events!.push(event),
  };
  const archive = createArchive(host, { ...options, previews: join(root, 'previews') });
  const remove = () => rmSync(root, { recursive: true, force: true });
  return { archive, ask: archive.channels, host, outside, events: events!, log: log!, remove };
}
