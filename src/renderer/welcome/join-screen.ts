// The join screen: an invite and its code, with the texts of the door that was taken.

import { enterMain } from '../core/start/boot';
import { $, showScreen } from '../core/basics';
import { html, update } from '../core/markup';
import { state } from '../core/state';
import { JOIN_COPY, type Door } from './join-copy';

export let _joinDoor: Door = 'coparent';

let joining = false;
let problem = '';

export function openJoinDoor(door: string | undefined): void {
  _joinDoor = door === 'archive' ? 'archive' : 'coparent';
  problem = '';
  _paintJoinScreen();
  showScreen('s-join-family');
  $('joinInviteId')?.focus({ preventScroll: true });
}

/** For a computer that has joined before, its own role is the honest guess. */
export function _joinDoorForThisMachine(): Door {
  return state.config.archiveMachine === true ? 'archive' : 'coparent';
}

/** Draws the screen again; what was typed stays. */
export function _paintJoinScreen(): void {
  const copy = JOIN_COPY[_joinDoor];
  update(
    $('s-join-family'),
    html`<div class="threshold">
      <header>
        <p class="label" id="joinKicker">${copy.kicker}</p>
        <h1 id="joinTitle">${copy.title}</h1>
        <p class="lead" id="joinLead">${copy.lead}</p>
      </header>
      <div class="labelled">
        <label class="field-label" id="joinF1Label" for="joinInviteId">${copy.f1}</label>
        <input
          class="field"
          id="joinInviteId"
          placeholder="Paste the link from your email"
          autocomplete="off"
          spellcheck="false"
          aria-describedby="joinF1Hint"
          data-on-enter="joinExistingFamily"
        />
        <p class="hint" id="joinF1Hint">${copy.f1hint}</p>
      </div>
      <div class="labelled">
        <label class="field-label" for="joinAccessCode">2 · Access code</label>
        <input
          class="field code"
          id="joinAccessCode"
          placeholder="XXXX-XXX-XXX"
          autocomplete="off"
          autocapitalize="characters"
          spellcheck="false"
          aria-describedby="joinF2Hint"
          data-on-input="_fmtAccessCode"
          data-on-enter="joinExistingFamily"
        />
        <p class="hint" id="joinF2Hint">${copy.f2hint}</p>
      </div>
      <div class="next">
        <b>✓ What happens next:</b>
        <ul id="joinNextList">
          ${copy.next.map((text) => html`<li>${text}</li>`)}
        </ul>
      </div>
      <p class="error" role="alert">${problem}</p>
      <button class="button gold" id="joinSubmitBtn" data-do="joinExistingFamily" ${joining && 'disabled'}>
        ${joining ? 'Joining…' : copy.submit}
      </button>
      ${
        // The invite is being spent: going back would stop nothing.
        !joining && html`<button class="back" data-do="joinBack">← back</button>`
      }
    </div>`,
  );
}

export function setJoining(now: boolean): void {
  joining = now;
  _paintJoinScreen();
}

/** Says under the fields, until the next try, why nothing happened. */
export function tellJoinProblem(words: string): void {
  problem = words;
  _paintJoinScreen();
  // Enter in a field asks too, where a small window hides what stands at the foot.
  if (words) document.querySelector('#s-join-family .error')?.scrollIntoView({ block: 'nearest' });
}

export function isJoining(): boolean {
  return joining;
}

export function joinBack(): void {
  if (state.config.setupComplete !== true) showScreen('s-welcome');
  else if (document.querySelector('.view.on')) showScreen('s-main');
  // A joined computer without children was greeted at its start: its main screen shows nothing and syncs nothing yet.
  else enterMain();
}

/** Folds a code, as it is typed, to the characters that the invite's seal knows: XXXX-XXX-XXX. */
export function _fmtAccessCode(field: HTMLInputElement): void {
  const atEnd = field.selectionStart === field.value.length;
  const caret = field.selectionStart;
  const plain = field.value
    .toUpperCase()
    .replace(/[^0-9A-Z]/g, '')
    .replaceAll('O', '0')
    .replace(/[IL]/g, '1')
    .slice(0, 10);
  const code = [plain.slice(0, 4), plain.slice(4, 7), plain.slice(7)].filter(Boolean).join('-');
  if (field.value !== code) field.value = code;
  field.setSelectionRange(atEnd ? code.length : caret, atEnd ? code.length : caret);
}
