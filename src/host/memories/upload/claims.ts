// Of two copies of a memory that go up at the same time, the second waits until the first has landed, and then finds it.

import type { SnapRun } from '../tools/records';
import type { JobTimings } from './timings';

/** A memory is claimed by its own id first, and by the id of its bytes once these were read; never the other way round. */
export type ClaimKind = 'snap' | 'id';

/** What this run has sent or landed: the number of each item, by both of its ids. */
export interface SeenMaps {
  snap: Map<string, number>;
  id: Map<string, number>;
  /** Only where several memories go up at once. */
  claims?: Record<ClaimKind, Map<string, Claim>>;
}

export interface Claim {
  /** Once nobody needs it any more. */
  ended: Promise<void>;
  /** To be called when all that there is to say of the memory stands in the journal. */
  release(): void;
}

export const newClaims = (): NonNullable<SeenMaps['claims']> => ({ snap: new Map(), id: new Map() });

/** What this run has sent or landed already. */
export function seenIn({ items }: SnapRun): SeenMaps {
  const landed = items.filter(({ st, id }) => id && (st === 'media' || st === 'sent'));
  return {
    id: new Map(landed.map(({ id, i }) => [id!, i])),
    snap: new Map(landed.map(({ snapId, i }) => [snapId, i])),
  };
}

/** Waits for the memory to be free, and adds the new claim to `held`, whose owner releases all of them at its end. */
export async function _srClaim(
  { claims }: SeenMaps,
  kind: ClaimKind,
  key: string | null,
  held: Claim[],
  timings?: Pick<JobTimings, 'claim'>,
): Promise<void> {
  if (!claims || !key) return;
  const table = claims[kind];
  const from = performance.now();
  for (let other = table.get(key); other; other = table.get(key)) await other.ended;
  if (timings) timings.claim += performance.now() - from;
  let end!: () => void;
  const claim: Claim = {
    ended: new Promise((done) => void (end = done)),
    release() {
      if (table.get(key) === claim) table.delete(key);
      end();
    },
  };
  table.set(key, claim);
  held.push(claim);
}
