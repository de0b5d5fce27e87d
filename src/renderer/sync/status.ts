// How this computer syncs, as the host tells it, and the sign of it at the foot of the sidebar.

import { $ } from '../core/basics';
import { fmtWhen } from '../core/dates';
import { noteAccount } from '../core/family/family-account';
import { setWsLive } from '../core/start/heartbeat';
import { call } from '../core/hooks';
import { saveConfig, state } from '../core/state';
import { _sync, activeTransport, type SyncState } from '../core/sync-state';
import { refreshCurrentView } from '../core/views';
import { setSnapDirty } from '../sharing/ask-for-pass';
import { lookAtRecords } from '../sharing/others-have';
import { keepsArchive } from '../sharing/stays-here';
import { phonesBehind } from './snapshot/push';

export interface SyncStatus extends Pick<SyncState, 'folder' | 'relay'> {
  active: 'relay' | 'folder' | null;
}

const NOT_SAVED = '⚠️ What arrived couldn’t be saved: this computer’s disk takes nothing. Make some room.';
const ALONE =
  'Nothing comes from your partner’s computer through the shared folder. Choose the same folder there, pair the two, and give the cloud drive some minutes. If “Sync anywhere” is on there, ask for an invite instead.';

/** How often this computer has entered an account or left one since the page started. */
export let accountsSeen = 0;

/** Asked before every pass: what may leave this computer depends on its place in the family. */
export async function refreshSyncStatus(): Promise<SyncStatus> {
  const [folder, relay] = await Promise.all([kinhaven.sync.status(), kinhaven.relay.status()]);
  if (_sync.isHeld) return { folder: _sync.folder, relay: _sync.relay, active: null };
  if (relay.account !== _sync.relay.account) {
    accountsSeen++;
    // Nothing of this family lies in the new account yet.
    setSnapDirty(true);
  }
  _sync.folder = { paired: folder.paired, folder: folder.folder, lastPull: folder.lastPull };
  _sync.relay = {
    ...relay,
    defaultUrl: relay.defaultUrl || '',
    coParent: !!relay.coParent,
    archiveOnly: !!relay.archiveOnly,
  };
  knowOwnPlace();
  if (keepsArchive()) lookAtRecords();
  // The socket's own report may have been missed.
  setWsLive(relay.realtime === true);
  adoptAccount(relay.account);
  const isLost = !!relay.authLost;
  call('_setLockUi', isLost);
  if (!isLost) paintPill();
  return { folder: _sync.folder, relay: _sync.relay, active: activeTransport() };
}

/** The line of the sync sheet that says how the last pass went. */
export function sayStatus(text: string): void {
  const line = $('syncStatus');
  if (line) line.textContent = text;
}

/** What a parent is told while this computer neither hears from the family nor reaches it; blank while it does. */
export function withoutConnection(active: SyncStatus['active']): string {
  if (active === 'relay' && _sync.relay.authLost)
    return 'This computer has lost access to your family. A pairing code of yours or a new invite lets it in again.';
  if (!active || !_sync.isMissing || (active === 'relay' && _sync.relay.realtime)) return '';
  const { lastPull } = _sync[active];
  const since = lastPull ? ` since ${fmtWhen(lastPull)}` : '';
  return `No connection to your family${since}. Nothing is lost: what changes here goes out by itself once there is one.`;
}

/**
 * What a parent is told while what has arrived isn't on disk, not all that is here reaches the others, or nothing comes from them;
 * blank while all is well.
 */
export function notInStep(active: SyncStatus['active']): string {
  if (_sync.isUnsaved) return NOT_SAVED;
  if (active === 'relay') return phonesBehind();
  if (_sync.unsent) return `Not all that is here gets into the shared folder. ${_sync.unsent}`;
  return _sync.isAlone ? ALONE : '';
}

/** Whose this computer is: the host knows, whatever this page was doing when that changed. */
function knowOwnPlace(): void {
  const { config } = state;
  const { paired, coParent, archiveOnly } = _sync.relay;
  if (!config || !paired) return;
  const place = { isCoParent: !!coParent && !archiveOnly, archiveMachine: !!archiveOnly };
  if (place.isCoParent === !!config.isCoParent && place.archiveMachine === !!config.archiveMachine) return;
  Object.assign(config, place);
  void saveConfig();
  refreshCurrentView();
}

/** The family's mail reaches the account that is in use now. */
function adoptAccount(account: string | undefined): void {
  const { config } = state;
  if (!config || !account || account.length <= 8 || account === config.accountId) return;
  console.info(`The family's account is ${account} now.`);
  noteAccount(account);
  void saveConfig();
}

function paintPill(): void {
  const pill = $('syncPill');
  if (!pill) return;
  const { isOn, label, title } = lookOf(activeTransport());
  pill.classList.toggle('on', isOn);
  pill.textContent = label;
  pill.title = title;
}

function lookOf(active: SyncStatus['active']): { isOn: boolean; label: string; title: string } {
  const missing = withoutConnection(active);
  if (missing) return { isOn: false, label: 'no connection', title: missing };
  const behind = active && notInStep(active);
  if (behind)
    return {
      isOn: false,
      label: active === 'relay' && !_sync.isUnsaved ? 'phones not up to date' : 'not in step',
      title: behind,
    };
  if (active === 'folder') return { isOn: true, label: 'synced · folder', title: '' };
  if (active === 'relay' && _sync.relay.realtime)
    return {
      isOn: true,
      label: 'synced · relay · live',
      title: 'Real-time: changes from your phone or the other computer arrive instantly.',
    };
  if (active === 'relay')
    return {
      isOn: true,
      label: 'synced · relay',
      title:
        'Checking for changes on a timer (about every 30 seconds while this window is open). Nothing is lost — it just arrives a little later.',
    };
  const isBegun = !_sync.relay.deleted && (!!_sync.relay.url || _sync.folder.paired);
  return { isOn: isBegun, label: isBegun ? 'finish pairing' : 'not synced', title: '' };
}
