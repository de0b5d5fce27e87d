// The page's spine: `boot` loads the family's records and chooses the first screen, `enterMain` turns the page into the
// working app. What other features bring to it is called by name.

import type { Settling } from '../../../shared/bridge/relay-account';
import { startArchiver } from '../family/archive-line';
import { $, attempt, showScreen } from '../basics';
import { foundAgain, unreadableRecords, tellCannotLoad, tellNotNew, tellUnreadable } from './boot-unreadable';
import { settleAll } from '../records/carried';
import { ensureRelayAccount } from '../family/family-account';
import { startHeartbeat } from './heartbeat';
import { call } from '../hooks';
import { momentsRead } from '../records/long-timeline';
import { letGoOfUnnamed } from '../records/loose-files';
import { loadAll, state } from '../state';
import { switchView } from '../views';

const HOUR = 3_600_000;

let mailWatched = false;

export async function boot(): Promise<void> {
  let unreadable: string[];
  let arrival: Settling | null;
  try {
    arrival = await kinhaven.relay.arrival();
    await loadAll();
    unreadable = await unreadableRecords();
  } catch (error) {
    tellCannotLoad();
    throw error;
  }
  await attempt('Folder tabs', () => call('renderFolderTabs'));
  // The app was closed before it had settled in. It isn't greeted as new: its invite is spent.
  if (arrival && isUnsettled(arrival) && !unreadable.length) return call('settleIn', arrival);
  // Who removed the only child still has the family's moments here, or its account, and nothing to join.
  const isEmpty = !(state.family.length || state.events.length);
  if (state.config.setupComplete !== true || (isEmpty && (!arrival || unreadable.length))) {
    showScreen('s-welcome');
    call('buildWelcomeDeck');
    if (unreadable.length) tellNotNew();
    return;
  }
  openMain();
  if (unreadable.length) tellUnreadable(unreadable);
  else void attempt('Link to the family', () => call('askToLinkUp', true));
  await attempt('Morning briefing', () => call('showWakeUpNudge'));
  watchMail();
}

/** Whether the records here don't know yet which account this computer came into. */
function isUnsettled({ account }: Settling): boolean {
  const { setupComplete, accountId } = state.config;
  return setupComplete !== true || (!!accountId && accountId !== account);
}

/** Opens the app on the timeline, after joining or starting a family too. Entered again it does the same once more. */
export function enterMain(): void {
  openMain();
  watchMail();
}

function openMain(): void {
  showScreen('s-main');
  // It has a way back from a backup, too, which would answer in place of the one in the data hub, out of sight.
  $('welcome')?.replaceChildren();
  // The first sync can't wait for it: a family may sync through a folder, and be offline.
  ensureRelayAccount().then(
    (isNew) => (isNew ? attempt('First sync', syncFirst) : undefined),
    (error: unknown) => console.error('Relay account setup failed (non-blocking):', error),
  );
  // Each on its own: a screen that fails must not keep the family from syncing. Views draw themselves when opened.
  void attempt('Sidebar', () => call('renderSidebar'));
  void attempt('Phone captures', () => call('wireMobileCapture'));
  void attempt('Archive', startArchiver);
  void attempt('Dictation', () => call('warmVoice'));
  void attempt('Inbox badge', () => call('updateInboxBadge'));
  void attempt('Timeline', () => switchView('timeline'));
  void attempt('Earlier moments', readMoments);
  void attempt('First sync', syncFirst);
  setTimeout(() => void call('rereadImportCaptions'), 8000);
  setTimeout(() => void settleAll(), 2000);
  // What forms had taken in when the app was closed.
  setTimeout(() => void letGoOfUnnamed(), 10_000);
  startHeartbeat();
}

async function readMoments(): Promise<void> {
  try {
    await momentsRead();
  } catch (error) {
    tellCannotLoad();
    throw error;
  }
}

async function syncFirst(): Promise<void> {
  const status = await call('refreshSyncStatus');
  await momentsRead();
  if (status && !status.active) await foundAgain();
  if (!status?.active) return;
  await call('syncNow', false);
}

/** From now on mail is read and fetched by itself, once for as long as the page lives. */
function watchMail(): void {
  if (mailWatched) return;
  mailWatched = true;
  setTimeout(() => void call('processInboxAnalysisQueue'), 6000);
  setTimeout(() => void call('fetchInboxBlockedDesk')?.catch(() => undefined), 8000);
  setTimeout(() => void call('checkMailAtStart'), 10_000);
  setInterval(checkMailByDay, HOUR);
}

function checkMailByDay(): void {
  const hour = new Date().getHours();
  if (hour >= 6 && hour <= 22) void call('checkEmail', true);
}
