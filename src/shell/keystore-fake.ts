// A keystore for tests: one file an entry in a folder of its own, so that several processes can share it.

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Keystore } from './keystore';

export interface FakeKeystore extends Keystore {
  /** "mute" shows nothing until something is stored, as a locked password database does. */
  mode: 'usable' | 'locked' | 'absent' | 'mute';
}

export function createFakeKeystore(folder: string, mode: FakeKeystore['mode'] = 'usable'): FakeKeystore {
  mkdirSync(folder, { recursive: true });
  const fake: FakeKeystore = {
    mode,
    available: () => Promise.resolve(fake.mode !== 'absent'),
    get(name) {
      if (fake.mode === 'locked') return Promise.reject(new Error('locked'));
      if (fake.mode === 'mute') return Promise.resolve(null);
      try {
        return Promise.resolve(readFileSync(join(folder, name), 'utf8'));
      } catch {
        return Promise.resolve(null);
      }
    },
    set(name, value) {
      if (fake.mode === 'locked') return Promise.reject(new Error('locked'));
      fake.mode = 'usable';
      writeFileSync(join(folder, name), value);
      return Promise.resolve();
    },
  };
  return fake;
}
