// For tests: makes the page's computer the one that speaks for the family. The bridge answers `relay:snapshot-read`.

import { becomesAuthor } from './author';

export function beAuthor(): Promise<boolean> {
  return becomesAuthor({ ok: true, devices: {}, roster: {}, self: '' });
}
