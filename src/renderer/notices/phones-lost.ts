// After more than a month away a computer may lack some of what the phones sent. The sync sheet says so too, but
// nobody opens that to find out.

import { $ } from '../core/basics';
import { html, render } from '../core/markup';
import { saveConfig, state } from '../core/state';
import { _sync } from '../core/sync-state';
import { giveRoomBack, keepRoom } from './room';

/** Once for each such time, until a parent closes it. */
export function tellOfLost(): void {
  const banner = $('lostNotice');
  const { lostUntil } = _sync;
  const isOver = !lostUntil || lostUntil === state.config._lostSeen;
  if (!banner || banner.hidden === isOver) return;
  if (isOver) keepRoom();
  banner.hidden = isOver;
  if (isOver) return;
  render(
    banner,
    html`<span aria-hidden="true">💤</span>
      <p>
        <b>For a while nothing from your phone arrived here.</b> Some of what it sent then may be missing: it
        is kept for a month only. Open Kinhaven every few weeks.
      </p>
      <button class="sign" data-do="closeLost" aria-label="Close">×</button>`,
  );
}

export function closeLost(): void {
  state.config._lostSeen = _sync.lostUntil;
  tellOfLost();
  giveRoomBack();
  void saveConfig();
}
