// What one save of a long timeline costs the page, beside turning it into one text.

import { packMessage } from './message';

const ROUNDS = 15;

export default function bench(): Promise<{ name: string; value: string }[]> {
  const moments = Array.from({ length: 25_000 }, (_, at) => ({
    id: `m${at}`,
    ts: new Date(1.6e12 + at * 1e7).toISOString(),
    addedAt: 1.6e12 + at,
    kidId: `k${at % 3}`,
    type: 'moment',
    text: `Mia built a tower of ${at} blocks${at % 40 ? '' : ' – “so high” 😀'}`,
    photo: `/home/family/archive/photos/2021/05/photo-${at}.jpg`,
    tags: ['tower', 'blocks'],
    folderId: 'timeline',
    scope: 'shared',
  }));
  const message = ['storage:set', ['events', moments]];
  return Promise.resolve([
    { name: 'a save of 25,000 moments leaves the page in', value: best(() => packMessage(message, () => 0)) },
    { name: 'the same as one text', value: best(() => new TextEncoder().encode(JSON.stringify(message))) },
  ]);
}

function best(act: () => unknown): string {
  const times = Array.from({ length: ROUNDS }, () => {
    const start = performance.now();
    act();
    return performance.now() - start;
  });
  return `${Math.min(...times).toFixed(1)} ms`;
}
