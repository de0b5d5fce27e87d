import type { UpdaterStatus } from '../../../shared/bridge/updater';
import { $ } from '../../core/basics';
import { html } from '../../core/markup';
import { entry, line, type Card } from '../card';

const CHECK = 'Check for updates now';
const AGAIN_MS = 4000;
const RESTART = 'Quit Kinhaven and open it again; it will pick the update up on its own.';

/** What the updater said last, be the card drawn or not. */
let told: UpdaterStatus | null = null;

export const updates: Card = {
  draw: () =>
    entry(
      '🔄',
      'Updates',
      line(
        html`Updates install themselves in the background — but you never have to wait for the schedule.
          <p id="updStatus" role="status" data-live>
            ${_updStatusText(told) || `You're on version ${kinhaven.version}`}
          </p>
          <small>
            If a download ever seems stuck, quitting Kinhaven and opening it again is always safe — it picks
            up where it left off.
          </small>`,
        html`<button
          class="button small"
          id="updCheckBtn"
          data-do="${isStalled() ? 'retryUpdateNow' : 'checkUpdatesNow'}"
          data-live
          ${isBusy() && 'disabled'}
        >
          ${isStalled() ? 'Retry' : CHECK}
        </button>`,
      ),
    ),
  actions: {
    checkUpdatesNow: (button) => checkUpdatesNow(button as HTMLButtonElement),
    retryUpdateNow: (button) => retryUpdateNow(button as HTMLButtonElement),
  },
};

/** Called once, when the page starts: a download may begin before anybody opens the settings. */
export function watchUpdates(): void {
  kinhaven.updater.onStatus((status) => {
    told = status;
    const words = _updStatusText(status);
    if (words) sayStatus(words);
    const button = $<HTMLButtonElement>('updCheckBtn');
    if (!button) return;
    button.disabled = isBusy();
    button.textContent = isStalled() ? 'Retry' : CHECK;
    button.dataset['do'] = isStalled() ? 'retryUpdateNow' : 'checkUpdatesNow';
  });
}

export function _updStatusText(status: UpdaterStatus | null): string {
  switch (status?.state) {
    case 'checking':
      return 'Checking for updates…';
    case 'current':
      return "You're up to date ✓";
    case 'downloading': {
      const { version, percent, bps } = status;
      const speed = bps ? ` (${(bps / 2 ** 20).toFixed(1)} MB/s)` : '';
      return `Downloading ${version ? `v${version} ` : ''}— ${percent || 0}%${speed}`;
    }
    case 'ready':
      return `✓ v${status.version} downloaded — restart the app to finish (or it installs on next quit)`;
    case 'stalled':
      return `Download stuck at ${status.percent}% — nothing was harmed. Press Retry, or just quit Kinhaven and open it again (it's always safe to, and it picks up on its own).`;
    case 'error':
      return `Update failed: ${status.message || 'no connection to the update server'} — it retries automatically.`;
    default:
      return '';
  }
}

export async function checkUpdatesNow(button: HTMLButtonElement): Promise<void> {
  button.disabled = true;
  sayStatus('Checking for updates…');
  const answer = await kinhaven.updater.check().catch(() => null);
  if (answer?.ok) return void setTimeout(() => (button.disabled = isBusy()), AGAIN_MS);
  sayStatus(answer?.error || 'Could not check right now.');
  button.disabled = false;
}

export async function retryUpdateNow(button: HTMLButtonElement): Promise<void> {
  button.disabled = true;
  sayStatus('Retrying the download…');
  const answer = await kinhaven.updater.retry().catch(() => null);
  if (answer?.ok) return void setTimeout(() => (button.disabled = isBusy()), AGAIN_MS);
  sayStatus(`${answer?.error ? `${answer.error} — ` : ''}${RESTART}`);
  button.disabled = false;
}

function isBusy(): boolean {
  return told?.state === 'checking' || told?.state === 'downloading';
}

function isStalled(): boolean {
  return told?.state === 'stalled';
}

function sayStatus(words: string): void {
  const text = $('updStatus');
  if (text) text.textContent = words;
}
