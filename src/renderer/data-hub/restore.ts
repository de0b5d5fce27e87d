// The way back from a backup, armed by a first press.

import type { RestoreResult, SetAside } from '../../shared/bridge/backup';
import { grouped } from '../../shared/counts';
import { $, reasonOf } from '../core/basics';
import { fmtWhen } from '../core/dates';
import { html, update, type Html } from '../core/markup';
import { familyName } from '../core/family/left-families';
import { isSecondPress } from '../core/forms/second-press';

type Restored = Extract<RestoreResult, { ok: true }>;

const USUAL = 'Restore from a backup…';
const RESTORING = 'Restoring…';

let isRestoring = false;
/** What it says under the button. */
let said: Html = html``;
/** The latest first. */
let aside: readonly SetAside[] = [];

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
      <div id="bkAside">${drawAside()}</div>
    </div>
  </div>`;
}

/** The way back on a computer that shows no family which a backup could replace. */
export function restoreDoor(isDamaged = false): Html {
  return html`<div class="restore-door">
    <p>
      ${
        isDamaged
          ? 'Have a backup? It brings your family back, and what is here now is set aside, not deleted.'
          : 'Moving from another computer?'
      }
      <button id="bkRestoreBtn" class="link" data-do="restoreHere">${USUAL}</button>
    </p>
    <div id="bkRestoreMsg" role="status"></div>
    <div id="bkAside">${drawAside()}</div>
  </div>`;
}

/** Looks for what restores have set aside: whoever took the wrong backup, or wants one thing back, finds it here. */
export async function findAside(): Promise<void> {
  aside = await kinhaven.backup.setAside();
  update($('bkAside'), drawAside());
}

function drawAside(): Html {
  return html`${aside.map(
    ({ at, path, families }) =>
      html`<div class="aside" data-key="${path}">
        <p>
          What was here until ${fmtWhen(at)} lies in <code>${path}</code>${holds(families)}. What your family
          added last may lie only there now. Once you don’t need ${families.length > 1 ? 'any of them' : 'it'}
          any more, you can delete that folder.
        </p>
        <button class="link" data-do="takeBack" data-dir="${path}" data-live>Take it back…</button>
        <button class="link" data-do="revealBackup" data-dir="${path}">Show the folder</button>
      </div>`,
  )}`;
}

/** Somebody may have left her own family for another one, and both lie there. */
function holds(families: SetAside['families']): string {
  return families.length ? `: ${families.map(familyName).join(', and ')}` : '';
}

export function takeBack(button: HTMLElement): void {
  const isConfirmed = isSecondPress(button, {
    label: '⚠️ Replace everything on this computer with it',
    onArm: () =>
      say(html`What is here now is set aside in turn, and Kinhaven restarts. Click again to go on.`),
    onDisarm: () => say(html``),
  });
  const path = button.dataset['dir'] ?? '';
  if (isConfirmed)
    void bringIn(
      () => kinhaven.backup.takeBack(path),
      () => html`<b>✅ Everything is back as it was before — restarting Kinhaven…</b>`,
    );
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
export function doRestore(options: { acceptIncomplete?: boolean } = {}): Promise<void> {
  return bringIn(() => kinhaven.backup.restore(options), restoredLine);
}

async function bringIn(ask: () => Promise<RestoreResult>, done: (answer: Restored) => Html): Promise<void> {
  if (isRestoring) return;
  setRestoring(true);
  let answer: RestoreResult;
  try {
    answer = await ask();
  } catch (error) {
    setRestoring(false);
    return say(html`Something went wrong: ${reasonOf(error)}`);
  }
  // The app starts anew in a moment, and nothing may be begun before.
  if (answer.ok) return say(done(answer));
  setRestoring(false);
  if (answer.canceled) return say(html``);
  say(
    html`<span class="bad">${answer.error || 'Could not restore.'}</span> ${
        answer.needsConfirm === 'incomplete' &&
        html`<button class="link" data-do="restoreAnyway">Restore it anyway</button>`
      }`,
  );
}

function restoredLine({ files, skipped, leftOut, credentials }: Restored): Html {
  return html`<b>
      ✅ Restored ${grouped(files)} files${skipped > 0 && ` (${grouped(skipped)} unreadable and skipped)`} —
      restarting Kinhaven…
    </b>
    ${
      leftOut > 0 &&
      (leftOut === 1
        ? 'One file that lies elsewhere was left out.'
        : `${grouped(leftOut)} files that lie elsewhere were left out.`)
    }
    ${credentials !== 'kept' && html`<span class="warn">${LINK_UP[credentials]}</span>`}`;
}

const LINK_UP = {
  'different-account': html`That backup is from a different family account, so this computer starts out
    unconnected — open <b>Use mobile app</b> to link it up again.`,
  unpaired: html`This computer needs linking up again — open <b>Use mobile app</b> and enter the code from
    your phone (two minutes). Your archive is all here.`,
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
