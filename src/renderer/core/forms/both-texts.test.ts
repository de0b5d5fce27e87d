import { expect, test } from 'vitest';
import { withBoth } from './both-texts';

test.each([
  [
    'a line each',
    'Mia\nhas the key',
    'Mia\nhas the key\nNo nuts!',
    'Mia, 20 h\nhas the key',
    'Mia, 20 h\nhas the key\nNo nuts!',
  ],
  ['both at the end', 'Mia', 'Mia\nNo nuts!', 'Mia\n7 pm', 'Mia\nNo nuts!\n7 pm'],
  ['the same, and one of them more', 'Mia', 'Mia\nMilk', 'Mia\nMilk\nEggs', 'Mia\nMilk\nEggs'],
  ['one emptied it', 'Mia', 'Mia\nNo nuts!', '', 'No nuts!'],
  ['one took a line out', 'Mia\nMilk\nEggs', 'Mia\nMilk\nEggs\nTea', 'Mia\nEggs', 'Mia\nEggs\nTea'],
  ['one took out what the other changed', 'Mia\nMilk', 'Mia\nMilk, 2 l', 'Mia', 'Mia\nMilk, 2 l'],
  [
    'several places',
    'Oats\nEggs\nTea',
    'Oats 1 kg\nEggs\nTea, green',
    'Oats\nEggs, big\nTea',
    'Oats 1 kg\nEggs, big\nTea, green',
  ],
  [
    'a sentence each of one long line',
    'Born at noon. It rained.',
    'Born at two. It rained.',
    'Born at noon. It poured. Nan came.',
    'Born at two. It poured. Nan came.',
  ],
  [
    'the same sentence, whose words stay together',
    'Give 5 ml',
    'Give 5 ml twice',
    'Give 10 ml',
    'Give 5 ml twice\nGive 10 ml',
  ],
  [
    'the same line in two places',
    'Milk\nEggs',
    'Tea\nMilk\nEggs',
    'Milk\nTea\nEggs\nOats',
    'Tea\nMilk\nEggs\nOats',
  ],
  [
    'one only broke the lines',
    'Born at noon. It rained.',
    'Born at noon.\n\nIt rained.',
    'Born at noon. It rained. Nan came.',
    'Born at noon.\n\nIt rained. Nan came.',
  ],
  [
    'numbered steps',
    '1. Mix.\n2. Bake.',
    '1. Mix.\n2. Rest.\n3. Bake.',
    '1. Mix.\n2. Bake.\n3. Cool.',
    '1. Mix.\n2. Rest.\n3. Bake.\n3. Cool.',
  ],
])('two parents write in one text: %s', (_, shown, theirs, mine, both) => {
  expect(withBoth(shown, theirs, mine)).toBe(both);
  // Kept again, it is what it was.
  expect(withBoth(mine, both, mine)).toBe(both);
});
