// What a parent sees when the family's account no longer lets this computer in: a pill, a banner and, once for each
// loss, a whole screen that says why and leads back. The host alone decides that access is lost.

import { $, attempt, showScreen } from '../core/basics';
import { findLeftFamilies, leftFamilies, wayBack } from '../core/family/left-families';
import { areHandsFull, handsFree } from '../core/forms/dialogs';
import { html, render, type Html } from '../core/markup';
import { _sync } from '../core/sync-state';
import { refreshCurrentView } from '../core/views';
import { isAdmins } from '../sharing/author';
import { keepsArchive } from '../sharing/stays-here';

/** Whether the screen has been shown for the present loss. */
let _disconnectedShown = false;

export function _setLockUi(lost: boolean): void {
  paintPill(lost);
  paintBanner(lost);
  if (!lost) {
    _disconnectedShown = false;
    // The screen would go on saying what isn't true any more, and offer to leave the family for it.
    if ($('s-disconnected')?.classList.contains('active')) dismissDisconnected();
    return;
  }
  if (_disconnectedShown) return void _tellDisconnectedWhy();
  _disconnectedShown = true;
  void showLoss();
}

async function showLoss(): Promise<void> {
  if (areHandsFull()) await handsFree();
  // Whoever followed the link of a fresh invite is on the way back already.
  if (_disconnectedShown && !$('s-join-family')?.classList.contains('active')) showReconnect();
}

export async function maybeShowDisconnected(): Promise<void> {
  const status = await kinhaven.relay.status().catch(() => undefined);
  if (!status) return;
  // What the views say of the family's account must not wait for the next pass.
  Object.assign(_sync.relay, { authLost: status.authLost, codeLost: status.codeLost });
  _setLockUi(!!status.authLost);
}

export function showReconnect(): void {
  _disconnectedShown = true;
  const screen = $('s-disconnected');
  if (!screen?.childElementCount) render(screen, disconnected());
  showScreen('s-disconnected');
  void _tellDisconnectedWhy();
  void attempt('Families left here', async () => {
    await findLeftFamilies();
    render($('discLeft'), html`${leftFamilies.map(wayBack)}`);
  });
}

/** Local work goes on; syncing tries again by itself. */
export function dismissDisconnected(): void {
  showScreen('s-main');
  refreshCurrentView();
}

/** Puts the relay's reason into the screen's words. Without a clear one they stay as they are. */
export async function _tellDisconnectedWhy(): Promise<void> {
  const why = await kinhaven.relay.authWhy().catch(() => undefined);
  const reason = _sync.relay.codeLost ? codeLost : why?.ok && reasons.find(({ holds }) => holds(why));
  if (!reason) return;
  render($('discTitle'), reason.title);
  render($('discLead'), html`${reason.lead}`);
  render($('discHint'), html`${reason.hint}`);
}

interface Verdict {
  reason: string;
  valid: boolean;
  account: string;
}

interface Reason {
  title: Html;
  lead: string;
  hint: string;
}

/** The relay can't tell it: to it this computer holds an old code like any other. */
const codeLost: Reason = {
  title: html`No device has your family's <em>new access code</em>`,
  lead: 'The access code was changed from here, and the new one was lost on its way to this computer. Everything already on this computer stays here and stays yours; nothing new can sync, because no device of yours has a code that works.',
  hint: 'There\'s nobody who could send an invite. "Start my own Kinhaven" below keeps everything already here and gives it a fresh account; then pair your phone and invite your co-parent anew.',
};

/** The first that holds counts: a computer with an old invite may be told of an account that it can't see. */
const reasons: readonly (Reason & { holds: (why: Verdict) => boolean })[] = [
  {
    // Nobody removes one of the admin's own: it has the access code from before.
    holds: ({ account, valid }) => !valid && account !== 'unknown' && isAdmins(),
    title: html`This computer needs your family's <em>new access code</em>`,
    lead: 'The access code was changed from another device of yours, and that locks out every other one. Nobody has been removed and nothing has been deleted.',
    hint: 'You need none for a computer of your own: enter a pairing code instead.',
  },
  {
    holds: ({ reason }) => reason === 'replaced',
    title: html`This computer needs the <em>latest invite</em>`,
    lead: 'A newer invite was created for this family, and it replaced the one this computer was using. Nobody has been removed and nothing has been deleted — this computer just needs the most recent invite to reconnect.',
    hint: 'Ask them for the newest invite — the one they sent most recently — then enter it here.',
  },
  {
    holds: ({ reason }) => reason === 'revoked',
    title: html`This computer's access to the family account was <em>removed</em>`,
    lead: "The family admin removed this computer's access. Everything already on this computer stays here and stays yours.",
    hint: "If that wasn't intended, ask them to send a fresh invite, then enter it here.",
  },
  {
    holds: ({ account, valid }) => account === 'unknown' && !valid,
    title: html`This family's account <em>no longer exists</em>`,
    lead: 'It was deleted — accounts can only be deleted deliberately, with a typed confirmation, from a family device. Everything already on this computer stays here and stays yours; nothing new can sync, because there is no account to sync with.',
    hint: 'There\'s no invite to ask for — the account is gone. "Start my own Kinhaven" below keeps everything already here and gives it a fresh account.',
  },
];

function paintPill(lost: boolean): void {
  const pill = $('syncPill');
  if (!pill) return;
  pill.classList.toggle('lost', lost);
  pill.dataset['do'] = lost ? 'showReconnect' : 'openSync';
  pill.hidden = false;
  if (!lost) return;
  pill.classList.remove('on');
  pill.textContent = 'lost access — reconnect';
  pill.title = '';
}

function paintBanner(lost: boolean): void {
  const banner = $('lockBanner');
  if (!banner || banner.hidden === !lost) return;
  banner.hidden = !lost;
  if (!lost) return;
  render(
    banner,
    html`<span aria-hidden="true">⚠️</span>
      <p>
        <b>This computer has lost access to your family.</b> Everything already here is safe, but new photos
        and changes stopped syncing. Reconnect to catch up.
      </p>
      <button class="button" data-do="showReconnect">Reconnect</button>`,
  );
}

function disconnected(): Html {
  return html`<div class="disconnected">
    <p class="label">Family sync</p>
    <h1 id="discTitle">This computer is no longer <em>connected</em> to the family account</h1>
    <p id="discLead">
      The link to the shared family account has ended — usually because the other parent re-sent your invite
      (updates do this) or changed the sharing setup.
    </p>
    <p class="card panel">
      <b>Nothing has been deleted.</b> Every photo, calendar entry, list and note already on this computer is
      stored here, in your files, and stays yours. Being disconnected only stops <em>new</em> things syncing
      between homes.
    </p>
    <div>
      <button class="button gold" data-do="openJoinDoor">I have a new invite — reconnect</button>
      <p id="discHint" class="small quiet">
        Ask your co-parent to send a fresh invite (takes them ten seconds), then enter it here.
      </p>
    </div>
    ${
      !keepsArchive() &&
      html`<div>
        <button class="button" data-do="enterFamilyCode">Enter a pairing code</button>
        <p class="small quiet">
          Does another computer or a phone of your own still sync? Then you need no invite: paste the code
          that it shows.
        </p>
      </div>`
    }
    <div>
      <button class="button" data-do="startOwnKinhaven">Continue on my own — start my own Kinhaven</button>
      <p class="small quiet">
        Your new Kinhaven can pick up everything already on this computer — or just the folders you choose. It
        becomes your family's own private account, fully under your control: your sharing, your folders, your
        phone paired to it.
      </p>
    </div>
    <div id="discLeft"></div>
    <button class="button bare" data-do="dismissDisconnected">Not now — just look at what's here</button>
  </div>`;
}
