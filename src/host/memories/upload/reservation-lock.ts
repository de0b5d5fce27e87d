// While a run renews what the relay keeps free for it, no upload may be under way: one that still named the old reservation
// would count as an ordinary photo of this computer.

export type Release = () => void;

export interface ReservationLock {
  /** For an upload. */
  shared(): Promise<Release>;
  /** For the renewal: once all uploads before it have ended, and before any that asked later. */
  exclusive(): Promise<Release>;
}

export function _srRwLock(): ReservationLock {
  const waiting: { isExclusive: boolean; grant: () => void }[] = [];
  let shared = 0;
  let isExclusive = false;

  function grantNext(): void {
    for (let next = waiting[0]; next; next = waiting[0]) {
      if (isExclusive || (next.isExclusive && shared > 0)) return;
      waiting.shift();
      if (next.isExclusive) isExclusive = true;
      else shared++;
      next.grant();
    }
  }

  function request(wantsAll: boolean): Promise<Release> {
    return new Promise((granted) => {
      let isHeld = true;
      const release = () => {
        if (!isHeld) return;
        isHeld = false;
        if (wantsAll) isExclusive = false;
        else shared--;
        grantNext();
      };
      waiting.push({ isExclusive: wantsAll, grant: () => granted(release) });
      grantNext();
    });
  }

  return { shared: () => request(false), exclusive: () => request(true) };
}
