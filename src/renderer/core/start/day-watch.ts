// Keeps the visible view true to the clock: words like "today" are fixed when a view is drawn.

import { getTodayStr } from '../../../shared/days';
import { call } from '../hooks';
import { refreshCurrentView } from '../views';

/** The local day for which the visible view was last drawn. */
let _lastRenderDay = '';

export function watchDay(): void {
  _lastRenderDay = getTodayStr();
  setInterval(() => {
    const today = getTodayStr();
    if (today === _lastRenderDay) return;
    _lastRenderDay = today;
    refreshCurrentView();
    // It tells how old the children are.
    call('renderSidebar');
  }, 60_000);
  window.addEventListener('focus', () => refreshCurrentView());
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'visible') refreshCurrentView();
  });
}
