import { setImmediate as breathe } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { _srClaim, type Claim, newClaims } from './claims';
import { _srRwLock, type Release } from './reservation-lock';

test('a renewal waits for the uploads before it and holds back those after it', async () => {
  const lock = _srRwLock();
  const granted: string[] = [];
  const releases = new Map<string, Release>();
  const ask = (name: string, kind: 'shared' | 'exclusive') =>
    void lock[kind]().then((release) => {
      granted.push(name);
      releases.set(name, release);
    });
  const end = async (name: string) => {
    releases.get(name)!();
    await breathe();
  };
  ask('a', 'shared');
  ask('b', 'shared');
  ask('renewal', 'exclusive');
  ask('c', 'shared');
  ask('d', 'shared');
  await breathe();
  expect(granted).toEqual(['a', 'b']);
  await end('a');
  // A second time it counts for nobody.
  await end('a');
  expect(granted).toEqual(['a', 'b']);
  await end('b');
  expect(granted).toEqual(['a', 'b', 'renewal']);
  await end('renewal');
  expect(granted).toEqual(['a', 'b', 'renewal', 'c', 'd']);
});

test('of several copies of a memory one goes at a time', async () => {
  const seen = { snap: new Map<string, number>(), id: new Map<string, number>(), claims: newClaims() };
  const order: string[] = [];
  let under = 0;
  const job = async (name: string) => {
    const held: Claim[] = [];
    try {
      await _srClaim(seen, 'snap', 'memory', held);
      await _srClaim(seen, 'id', null, held);
      expect(++under).toBe(1);
      await breathe();
      order.push(name);
      if (name === 'b') throw new Error('cut off');
    } finally {
      under--;
      for (const claim of held) claim.release();
    }
  };
  await Promise.allSettled(['a', 'b', 'c'].map(job));
  expect(order).toEqual(['a', 'b', 'c']);
  expect(seen.claims.snap.size).toBe(0);
});
