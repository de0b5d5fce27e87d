// The page's spine: `boot` loads the family's records and chooses the first screen, `enterMain` turns the page into the
// working app. What other features bring to it is called by name.

import { startArchiver } from './archive-line';
import { attempt, showScreen } from './basics';
import { ensureRelayAccount } from './family-account';
import { startHeartbeat } from './heartbeat';
import { call } from './hooks';
import { html, render } from './markup';
import { wireMobileCapture } from './phone-captures';
import { loadAll, state } from './state';
import { switchView } from './views';

export async function boot(): Promise<void> {
  try {
    await loadAll();
  } catch (error) {
    // An empty welcome screen would invite a parent to set up anew, over records that are all still there.
    render(document.getElementById('welcome'), cannotLoad());
    throw error;
  }
  await attempt('Folder tabs', () => call('renderFolderTabs'));
  if (state.config.setupComplete !== true || !state.family.length) {
    showScreen('s-welcome');
    call('buildWelcomeDeck');
    return;
  }
  enterMain();
  await attempt('Morning briefing', () => call('showWakeUpNudge'));
  setTimeout(() => void call('processInboxAnalysisQueue'), 6000);
  setTimeout(() => void call('fetchInboxBlockedDesk')?.catch(() => undefined), 8000);
  setInterval(checkMailByDay, 3_600_000);
}

/** Opens the app on the timeline. Entered again, after joining or starting a family, it does the same once more. */
export function enterMain(): void {
  showScreen('s-main');
  ensureRelayAccount().catch((error: unknown) =>
    console.error('Relay account setup failed (non-blocking):', error),
  );
  // Each on its own: a screen that fails must not keep the family from syncing. Views draw themselves when opened.
  void attempt('Sidebar', () => call('renderSidebar'));
  void attempt('Phone captures', wireMobileCapture);
  void attempt('Archive', startArchiver);
  void attempt('Dictation', () => call('warmVoice'));
  void attempt('Inbox badge', () => call('updateInboxBadge'));
  void attempt('Timeline', () => switchView('timeline'));
  void attempt('First sync', syncFirst);
  setTimeout(() => void call('rereadImportCaptions'), 8000);
  startHeartbeat();
}

async function syncFirst(): Promise<void> {
  const status = await call('refreshSyncStatus');
  if (status?.active) await call('syncNow', false);
}

function checkMailByDay(): void {
  const hour = new Date().getHours();
  if (hour >= 6 && hour <= 22) void call('checkEmail', true);
}

function cannotLoad() {
  return html`<div class="empty">
    <p class="caption">Kinhaven couldn’t read your family’s records.</p>
    <p>Nothing was changed. Quit Kinhaven and open it again.</p>
  </div>`;
}
