// What the sync sheet shows of how this computer syncs now.

import { $ } from '../../core/basics';
import { fmtWhen } from '../../core/dates';
import { _sync, activeTransport } from '../../core/sync-state';
import { keepsArchive } from '../../sharing/stays-here';
import { drawKeystore } from './keystore-line';
import { notInStep, sayStatus, withoutConnection } from '../status';

export function fillSheet(): void {
  const { folder, relay } = _sync;
  $('syncFolderPath')!.textContent = folder.folder || 'none chosen';
  $('syncFolderUnused')!.hidden = activeTransport() !== 'relay';
  $<HTMLInputElement>('syncRelayUrl')!.value = relay.url;
  $('syncArchive')!.hidden = !keepsArchive();
  $('syncUnpair')!.hidden = !folder.paired && !relay.paired;
  drawKeystore();
  drawMainButton();
  sayStatus(connection());
}

/** One comes to sync, or to enter a code: then that has the gold button, and on a computer in no family nothing can sync. */
export function drawMainButton(): void {
  const isEntering = !!document.querySelector('.sync-enter:not([hidden])');
  $('syncNowButton')?.classList.toggle('gold', !!activeTransport() && !isEntering);
}

function connection(): string {
  const active = activeTransport();
  if (!active) return _sync.relay.keystore ? '' : 'Not connected yet.';
  const behind = withoutConnection(active) || notInStep(active);
  if (behind) return behind;
  const { lastPull } = _sync[active];
  const how =
    active === 'folder' ? '' : _sync.relay.realtime ? '  · real-time ⚡' : '  · checking on a timer';
  return `Connected via ${active} ✓${how}${lastPull ? `  · last synced ${fmtWhen(lastPull)}` : ''}`;
}
