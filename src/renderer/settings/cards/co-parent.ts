// The second parent: whether they are connected, and what this computer can do about it.

import { _otherParentName } from '../../core/basics';
import { html, type Html } from '../../core/markup';
import { state } from '../../core/state';
import { _sync, activeTransport } from '../../core/sync-state';
import { _refreshCpSeat, hasCoParent, isInviteWaiting, knownSeat } from '../../co-parent/seat';
import { keepsArchive } from '../../sharing/stays-here';
import { entry, line, type Card, twoLines } from '../card';
import { armRevokeCoParent, changeFamilyKey } from '../co-parent-access';
import { isAccountDeleted } from './leaving';

export const coParent: Card = {
  draw() {
    if (isAccountDeleted()) return null;
    const leads = !state.config.isCoParent && !keepsArchive();
    const canInvite = leads && !_sync.relay.authLost && !hasCoParent();
    return entry(
      '👪',
      'Co-parent',
      html`<div>
        ${line(
          html`${status(leads)}<small>${hint()}</small>`,
          canInvite &&
            html`<button class="button small" data-do="openCoParentInvite">
              ${isInviteWaiting() ? 'Send another invite' : 'Invite co-parent'}
            </button>`,
          'status',
        )}
        ${leads && isInviteWaiting() && waiting()} ${leads && isCodeOut() && stillSyncing()}
        ${leads && hasCoParent() && fullCopy()} ${leads && (hasCoParent() || isCodeOut()) && removal()}
        ${leads && accessCode()} ${join()}
      </div>`,
    );
  },
  fill: _refreshCpSeat,
  actions: {
    armRevokeCoParent: (button) => armRevokeCoParent(button as HTMLButtonElement),
    changeFamilyKey: (button) => changeFamilyKey(button as HTMLButtonElement),
  },
};

function status(leads: boolean): Html {
  const { authLost } = _sync.relay;
  const seat = knownSeat();
  const connectedTo = (words: string): Html => html`<b class="accent">Connected ✓</b> — ${words}`;
  const hasLeft = !leads && !activeTransport();
  if (authLost || hasLeft)
    return html`<b class="warn">Not connected right now</b> — this computer has
      ${authLost ? 'lost access to' : 'left'} the family account, so nothing new is syncing to or from it.
      Everything already here stays here.`;
  if (leads && seat)
    return seat.joined
      ? connectedTo(
          `${_otherParentName()}’s computer has joined this family. Folders marked 👪 Both parents sync to it.`,
        )
      : html`${isCodeOut() ? 'The co-parent place is free.' : 'No co-parent has access right now.'} Send an
        invite when you’re ready — they get their own copy on their computer, synced with yours.`;
  if (keepsArchive())
    return html`<b class="accent">Backing up ✓</b> — this computer is your family's archive. Your phone runs
      the family; this machine keeps a full copy of everything safe.`;
  if (state.config.isCoParent)
    return connectedTo(
      'this computer is joined to the family account as co-parent. Shared folders, calendar and lists sync here.',
    );
  if (hasCoParent()) return connectedTo('folders marked 👪 Both parents sync to their machine.');
  if (isInviteWaiting())
    return html`Invite sent — waiting for them to join on their computer. Send a fresh one any time.`;
  return html`Not set up yet. They get their own copy on their computer, synced with yours — calendar, shared
  folders, health notes.`;
}

function hint(): Html {
  const { authLost } = _sync.relay;
  if (authLost)
    return html`Reconnect from the ⚠️ banner at the top, or the sync pill — you'll need the most recent
    invite.`;
  if (keepsArchive())
    return html`The co-parent place is managed from your phone, in Settings → 👥 Co-parent — invites, and
      <b>Remove co-parent access</b>. A family has one place, and the phone knows whether it's free.`;
  if (state.config.isCoParent) return html`The admin controls which folders are shared with you.`;
  return html`You stay the admin — the Folder sharing list below controls exactly what they see.`;
}

function waiting(): Html {
  return line(
    html`An invite is waiting to be used. Invites last 24 hours and work once — if it has lapsed, send
      another. <b>The access code always travels separately</b> from the link.`,
    null,
    'waiting',
  );
}

/** Somebody was removed whose computer has the family's own access code. */
function isCodeOut(): boolean {
  return state.config.cpKeyExposed === true;
}

function stillSyncing(): Html {
  return line(
    html`<b class="warn">⚠️ A co-parent you removed can still sync.</b>
      <small>
        Their computer holds a copy of your family’s access code. Change the access code below to lock it out.
      </small>`,
    null,
    'still',
  );
}

function fullCopy(): Html {
  return line(
    twoLines(
      'Their computer looks empty, or is missing older things?',
      'This is the one to use. It re-sends your whole family copy — moments, photos, calendar, lists — and it fills in over the next few minutes. Safe to press any time; nothing is duplicated.',
    ),
    html`<button class="button small" id="cpResendBtn" data-do="cpResendFullCopy" data-live>
      Send full copy
    </button>`,
    'copy',
  );
}

function removal(): Html {
  return html`${line(
      twoLines(
        'Changed partner, or need to send a new invite?',
        `Remove access first — a family has one co-parent place, and it has to be free before a new invite can be made. ${_otherParentName()}’s devices stop receiving anything new within a few minutes. What is already on their computer stays with them.`,
      ),
      html`<button class="button small" id="cpRevokeBtn" data-do="armRevokeCoParent" data-live>
        Remove access…
      </button>`,
      'remove',
    )}
    <p id="cpRevokeMsg" class="message" role="status" data-live></p>`;
}

function accessCode(): Html {
  return html`<div class="line rare" data-key="code">
    <div>
      <b class="main">Rarely needed — try “Remove access” first.</b>
      <small>
        🔑 Changing the access code cuts off <b>every</b> device except this computer, including your own
        phone (one QR scan to reconnect it). It is for a lost phone or laptop, or a co-parent who joined long
        ago and kept a copy of your original code. ⚠️ It cannot un-share what they already downloaded — that
        stays on their machine.
      </small>
    </div>
    <button class="button small" id="cpKeyBtn" data-do="changeFamilyKey" data-live>
      Change access code…
    </button>
  </div>`;
}

function join(): Html {
  const isMember = state.config.isCoParent || keepsArchive();
  return line(
    html`${
      isMember
        ? 'Been sent a fresh invite? Enter it here to reconnect this computer — everything already here stays.'
        : 'Been invited to someone else’s Kinhaven? Enter their invite here to join it from this computer.'
    }`,
    html`<button class="button small" data-do="openJoinDoor">
      ${isMember ? 'Enter new invite' : 'Join a family…'}
    </button>`,
    'join',
  );
}
