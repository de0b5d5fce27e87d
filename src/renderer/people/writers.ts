// Who may write to the family's inbox by what stands here: a parent's own address, and contacts who can reply. The relay turns
// away whoever isn't on its own list, and tells nobody.

import { call } from '../core/hooks';
import { state } from '../core/state';

export function familyWriters(): string[] {
  const { config, people } = state;
  const repliers = people.filter(({ canContribute }) => canContribute);
  return addressesIn([config.parentEmail, ...repliers.map(({ email }) => email)]);
}

/** As the relay writes them. It refuses a whole list for one that isn't an address. */
export function addressesIn(typed: readonly (string | undefined)[]): string[] {
  const written = typed.map((each = '') => each.trim().toLowerCase());
  return [...new Set(written.filter((each) => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(each)))];
}

/** Called before contacts change here. What it answers is called after that, and tells the relay. */
export function watchWriters(): () => void {
  const before = familyWriters();
  // Stays on the list: school mail may go on coming from it.
  const own = addressesIn([state.config.parentEmail]);
  return () => {
    const now = familyWriters();
    const started = now.filter((each) => !before.includes(each));
    const stopped = before.filter((each) => ![...now, ...own].includes(each));
    void call('changeWriters', started, stopped);
  };
}
