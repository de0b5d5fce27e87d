// When the page syncs by itself. A relay that can wake this computer says when there is something to fetch, and the
// regular pass is only a fallback; without it, and with the window in sight, the page asks every half minute.

import { attempt } from '../basics';
import { call } from '../hooks';
import { _sync, activeTransport } from '../sync-state';

const HB_LIVE = 30_000;
const HB_IDLE = 300_000;
const HB_LIVE_WS = 300_000;
const HB_IDLE_WS = 900_000;
const POKE_WAIT = 400;

/** Whether the relay can wake this computer. */
export let _wsLive = false;

let tick: ReturnType<typeof setTimeout> | undefined;
let poke: ReturnType<typeof setTimeout> | undefined;
let subscribed = false;

/** Begins the regular passes; entered again, it re-times the one heartbeat there is. */
export function startHeartbeat(): void {
  _wsLive = false;
  _hbReschedule();
  if (subscribed) return;
  subscribed = true;
  document.addEventListener('visibilitychange', () => {
    if (isVisible()) syncQuietly();
    _hbReschedule();
  });
  kinhaven.relay.onWsState(({ live }) => {
    if (!setWsLive(live === true)) return;
    // What the socket would have announced is already late.
    if (!_wsLive) syncQuietly();
    void attempt('Sync status', lookAgain);
  });
  kinhaven.relay.onPoke(() => {
    if (poke || !activeTransport()) return;
    poke = setTimeout(() => {
      poke = undefined;
      syncQuietly();
    }, POKE_WAIT);
  });
}

/** Takes over what is known about the wake socket; answers whether that was news. */
export function setWsLive(live: boolean): boolean {
  if (live === _wsLive) return false;
  _wsLive = live;
  _hbReschedule();
  return true;
}

/** Times the next pass from now, by the window and the socket as they are. */
export function _hbReschedule(): void {
  clearTimeout(tick);
  const period = _wsLive ? (isVisible() ? HB_LIVE_WS : HB_IDLE_WS) : isVisible() ? HB_LIVE : HB_IDLE;
  tick = setTimeout(() => {
    syncQuietly();
    _hbReschedule();
  }, period);
}

function isVisible(): boolean {
  return document.visibilityState === 'visible';
}

function syncQuietly(): void {
  if (activeTransport()) void attempt('Sync', () => call('syncNow', false));
  // A keystore opens without a word to anybody.
  else if (_sync.relay.keystore) void attempt('Sync status', lookAgain);
}

/** What was written while this computer couldn't sync goes out as soon as it can. */
async function lookAgain(): Promise<void> {
  const hadNone = !activeTransport();
  await call('refreshSyncStatus');
  if (hadNone && activeTransport()) await call('syncNow', false);
}
