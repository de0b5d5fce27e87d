// The way back from a backup, armed by a first press; and after the restart a word on what the computer still lacks.

import type { RestoreResult } from '../../shared/bridge/backup';
import { $ } from '../core/basics';
import { openDialog } from '../core/dialogs';
import { call } from '../core/hooks';
import { html, update, type Html } from '../core/markup';
import { isSecondPress } from '../core/second-press';
import { HOST } from '../core/state';
import { grouped, reasonOf } from './words';

const USUAL = 'Restore from a backup…';
const RESTORING = 'Restoring…';

let isRestoring = false;
/** What it says under the button. */
let said: Html = html``;

export function restoreBlock(): Html {
  return html`<div class="whole restore">
    <p>
      <b>Moving to a new computer, or starting over?</b> Restore puts a backup's entire archive back — photos,
      folders, everything as it was.
    </p>
    <div>
      <button id="bkRestoreBtn" class="button" data-do="armRestore" data-live ${isRestoring && 'disabled'}>
        ${isRestoring ? RESTORING : USUAL}
      </button>
      <div id="bkRestoreMsg" role="status">${said}</div>
    </div>
  </div>`;
}

/** The way back on a computer that has nothing yet which a backup could replace. */
export function restoreDoor(): Html {
  return html`<div class="restore-door">
    <p>
      Moving from another computer?
      <button id="bkRestoreBtn" class="link" data-do="restoreHere">${USUAL}</button>
    </p>
    <div id="bkRestoreMsg" role="status"></div>
  </div>`;
}

export function armRestore(button: HTMLElement): void {
  const isConfirmed = isSecondPress(button, {
    label: '⚠️ Replace everything on this computer with a backup',
    onArm: () =>
      say(
        html`Your current data is set aside (not deleted) and Kinhaven restarts with the backup. Click again
        to choose the backup folder.`,
      ),
    onDisarm: () => say(html``),
  });
  if (isConfirmed) void doRestore();
}

/** `acceptIncomplete`: a parent knows that the backup isn't whole, and has no better one. */
export async function doRestore(options: { acceptIncomplete?: boolean } = {}): Promise<void> {
  if (isRestoring) return;
  setRestoring(true);
  let answer: RestoreResult;
  try {
    answer = await kinhaven.backup.restore(options);
  } catch (error) {
    setRestoring(false);
    return say(html`Something went wrong: ${reasonOf(error)}`);
  }
  // The app starts anew in a moment, and nothing may be begun before.
  if (answer.ok) return say(restoredLine(answer));
  setRestoring(false);
  if (answer.canceled) return say(html``);
  say(
    html`<span class="bad">${answer.error || 'Could not restore.'}</span> ${
        answer.needsConfirm === 'incomplete' &&
        html`<button class="link" data-do="restoreAnyway">Restore it anyway</button>`
      }`,
  );
}

/**
 * No backup holds the keys to the family's account, so a computer that came out of one belongs to a family and isn't
 * connected to it. Turned on anew, sync would begin a second family, and the phones would stay behind in the first.
 */
export async function askToLinkUp(): Promise<void> {
  const { paired, account, authLost } = await kinhaven.relay.status();
  if (paired || !account || authLost) return;
  // One that has its keys, and only can't open them now, is in the family.
  if ((await kinhaven.secrets.list()).some(({ service }) => service === 'relay-token')) return;
  openDialog(
    html`<h2>Your archive is all here. Now link this ${HOST} up again</h2>
      <p>
        It isn’t connected to your family’s phones and other computers yet, so nothing new is sent or
        received. It takes two minutes: press <b>Enter a code</b> and paste the pairing code from a phone that
        has your family. If you joined by an invite, follow a fresh one instead.
      </p>
      <p class="quiet">
        Later you find it under “finish pairing” at the foot of the sidebar. Don’t turn on sync anew there:
        that would start a second family.
      </p>
      <div class="end">
        <button class="button bare" data-do="closeDialog">Later</button>
        <button class="button gold" data-do="enterFamilyCode">Enter a code</button>
      </div>`,
    { width: 500, level: 220 },
  );
}

export async function enterFamilyCode(button: HTMLElement): Promise<void> {
  button.closest<HTMLElement>('.modal-veil')?.click();
  await call('openSync');
  document.querySelector<HTMLElement>('[data-do="relayShowAccept"]')?.click();
}

function restoredLine({ files, skipped, credentials }: Extract<RestoreResult, { ok: true }>): Html {
  return html`<b>
      ✅ Restored ${grouped(files)} files${skipped > 0 && ` (${grouped(skipped)} unreadable and skipped)`} —
      restarting Kinhaven…
    </b>
    ${credentials !== 'kept' && html`<span class="warn">${LINK_UP[credentials]}</span>`}`;
}

const LINK_UP = {
  'different-account':
    'That backup is from a different family account, so this computer starts out unconnected — Kinhaven asks for the code from your phone when it is back.',
  unpaired:
    'This computer needs linking up again — Kinhaven asks for the code from your phone when it is back (two minutes). Your archive is all here.',
};

function setRestoring(on: boolean): void {
  isRestoring = on;
  const button = $<HTMLButtonElement>('bkRestoreBtn');
  if (!button) return;
  button.disabled = on;
  button.textContent = on ? RESTORING : USUAL;
}

function say(line: Html): void {
  said = line;
  update($('bkRestoreMsg'), line);
}
