// What the window has caught and refused, so that a parent sees what became of each click. No address stands here, only
// names and hosts.

import type { RefusedDestination, SnapClick, SnapWindowStatus } from '../../../shared/bridge/snap-window';

export interface ClickLog {
  add(click: Pick<SnapClick, 'name'> & Partial<SnapClick>): SnapClick;
  addBlocked(host: string, kind: RefusedDestination): void;
  /** Another run begins, and a parent mustn't take its clicks for these. */
  clear(): void;
  status(): Pick<SnapWindowStatus, 'parts' | 'clicks' | 'lastClick' | 'needsClick' | 'blockedHosts'>;
}

const CLICKS_MAX = 500;
const CLICKS_SHOWN = 60;
const BLOCKED_MAX = 100;
const BLOCKED_SHOWN = 20;

export function createClickLog(now: () => number): ClickLog {
  const clickLog: SnapClick[] = [];
  const blocked: SnapWindowStatus['blockedHosts'] = [];
  let clicks = 0;

  return {
    add(click) {
      const added = {
        n: ++clicks,
        part: null,
        label: null,
        st: null,
        reason: null,
        total: 0,
        at: now(),
        ...click,
      };
      clickLog.push(added);
      if (clickLog.length > CLICKS_MAX) clickLog.shift();
      return added;
    },
    addBlocked(host, kind) {
      blocked.push({ host, kind, at: now() });
      if (blocked.length > BLOCKED_MAX) blocked.shift();
    },
    clear: () => void clickLog.splice(0),
    status: () => ({
      parts: { clicked: clickLog.filter(({ st }) => st !== 'refused').length },
      clicks: clickLog.slice(-CLICKS_SHOWN).map((click) => ({ ...click })),
      lastClick: clickLog.length > 0 ? { ...clickLog.at(-1)! } : null,
      needsClick: clickLog
        .filter(({ st }) => st === 'needs-click')
        .map(({ n, name, reason }) => ({ n, name, reason })),
      blockedHosts: blocked.slice(-BLOCKED_SHOWN),
    }),
  };
}
