// A keystore for tests: one file an entry in a folder of its own, so that several processes can share it.

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { QuestionClosed } from './index';
import type { Keystore } from './keystore';

export interface FakeKeystore extends Keystore {
  /**
   * "mute" shows nothing until something is stored, as a locked password database does. With "refused" a parent closes the
   * question for the password.
   */
  mode: 'usable' | 'locked' | 'refused' | 'absent' | 'mute';
  /** How often the question may have come again. */
  pressed: number;
}

export function createFakeKeystore(folder: string, mode: FakeKeystore['mode'] = 'usable'): FakeKeystore {
  mkdirSync(folder, { recursive: true });
  const stayLocked = () =>
    Promise.reject(fake.mode === 'refused' ? new QuestionClosed('closed') : new Error('locked'));
  const fake: FakeKeystore = {
    mode,
    pressed: 0,
    askAgain: () => void (fake.pressed += 1),
    available: () => Promise.resolve(fake.mode !== 'absent'),
    get(name) {
      if (fake.mode === 'locked' || fake.mode === 'refused') return stayLocked();
      if (fake.mode === 'mute') return Promise.resolve(null);
      try {
        return Promise.resolve(readFileSync(join(folder, name), 'utf8'));
      } catch {
        return Promise.resolve(null);
      }
    },
    set(name, value) {
      if (fake.mode === 'locked' || fake.mode === 'refused') return stayLocked();
      fake.mode = 'usable';
      writeFileSync(join(folder, name), value);
      return Promise.resolve();
    },
  };
  return fake;
}
