// The second parent's place in the dialog of all contacts.

import { $, _otherParentName } from '../core/basics';
import { html, render, type Html } from '../core/markup';
import { state } from '../core/state';
import { keepsArchive } from '../sharing/stays-here';
import { NAMELESS } from './invite-mail';
import { _refreshCpSeat, hasCoParent } from './seat';

/** Drawn at once with what is known, and again when the relay has answered: a place that is taken is never offered. */
export function _renderPmCoParent(): void {
  draw();
  void _refreshCpSeat().then(draw);
}

function draw(): void {
  const block = $('pmCoParent');
  if (!block) return;
  block.hidden = state.config.isCoParent === true;
  if (block.hidden) return;
  const content = keepsArchive() ? managedByPhone() : hasCoParent() ? taken() : free();
  render(block, html`<section class="card panel partner">${content}</section>`);
}

function managedByPhone(): Html {
  return html`<div>
    <h3>👪 Co-parent</h3>
    <p>
      The co-parent place is managed from your phone, in Settings → 👥 Co-parent: inviting someone, and
      removing their access. A family has one place. “Remove co-parent access” there frees it: sharing to
      their devices stops within a few minutes, and what is already on their devices stays with them.
      ${moreThanOne()}
    </p>
  </div>`;
}

function taken(): Html {
  const name = _otherParentName();
  return html`<div>
    <h3>👪 Co-parent</h3>
    <p><b>You already have a co-parent connected${name !== NAMELESS && ` — ${name}`}</b></p>
    <p>
      A family has one co-parent place. To hand it to someone new, first remove the current co-parent’s access
      (Settings → 👪 Co-parent → Remove access). ${moreThanOne()}
    </p>
  </div>`;
}

function free(): Html {
  return html`<div>
      <h3>🔗 Invite a co-parent</h3>
      <p>
        Send an email invite to your partner. They'll install Kinhaven on their computer and automatically
        have access to the family account.
      </p>
    </div>
    <button class="button" data-do="openCoParentInvite">Send invite email</button>`;
}

function moreThanOne(): Html {
  return html`If your family needs more than one co-parent, write to ${kinhavenSettings.supportAddress}.`;
}
