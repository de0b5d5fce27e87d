// After more than a month away a computer may lack some of what the phones sent. The sync sheet says so too, but
// nobody opens that to find out.

import { $ } from '../core/basics';
import { html, render, type Html } from '../core/markup';
import { HOST, saveConfig, state } from '../core/state';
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
      <p>${_sync.isLostSinceBackup ? sinceBackup() : whileAway()}</p>
      <button class="sign" data-do="closeLost" aria-label="Close">×</button>`,
  );
}

function whileAway(): Html {
  return html`<b>For a while nothing from your phone arrived here.</b> Some of what it sent then may be
    missing: it is kept for a month only. Open Kinhaven every few weeks.`;
}

function sinceBackup(): Html {
  return html`<b>This ${HOST} came out of a backup.</b> Some dates, lists and notes from after it may be
    missing here: your phone still shows them.`;
}

export function closeLost(): void {
  state.config._lostSeen = _sync.lostUntil;
  tellOfLost();
  giveRoomBack();
  void saveConfig();
}
