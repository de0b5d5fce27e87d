// The one address by which the family's cloud can warn its parents. Only the relay keeps it, and who may see it is the
// relay's to say.

import { $, toast } from '../../core/basics';
import { tell } from '../../core/forms/dialogs';
import { html, render, type Html } from '../../core/markup';
import { askText } from '../../core/forms/small-forms';
import { _sync } from '../../core/sync-state';
import { entry, type Card } from '../card';
import { reason } from '../message';

const LONGEST = 254;

export const accountEmail: Card = {
  draw: () =>
    entry(
      '✉️',
      'Account email',
      html`<div class="top">
          <div>
            One address, so we can warn you before anything is ever removed.
            <small>
              Only email can carry that warning: by then you wouldn't be opening the app to see it.
            </small>
          </div>
          <button class="button small" data-do="editAccountEmail">Change</button>
        </div>
        <div id="acctEmailBox" role="status" data-live>
          <span class="faint">Checking with your family's cloud…</span>
        </div>
        <p class="quiet small">
          <b>It identifies your account. It can never unlock it.</b> It's never added to any mailing list, and
          it's deleted when your account is deleted. Nobody at Kinhaven can see your photos, unlock your
          account, or transfer it to anyone. Anyone who offers to is not us. Our emails never contain links —
          if one claiming to be from us has a link, it isn't from us.
        </p>`,
    ),
  fill: _renderAcctEmail,
  actions: { editAccountEmail: (button) => editAccountEmail(button as HTMLButtonElement) },
};

let asked = 0;
/** What the card shows. The dialog begins with it, and so opens without asking the relay again. */
let shown: ReturnType<typeof read> | undefined;

export async function _renderAcctEmail(): Promise<void> {
  if (!$('acctEmailBox')) return;
  const turn = ++asked;
  const answer = await (shown = read());
  if (turn === asked) render($('acctEmailBox'), html`${lineOf(answer)}`);
}

export async function editAccountEmail(button: HTMLButtonElement): Promise<void> {
  button.disabled = true;
  const held = await (shown ?? read());
  button.disabled = false;
  const typed = await askText(
    'Your account email — used only to warn you, well in advance, if the copies in your Kinhaven cloud were ever going to be removed.',
    'you@mail.example',
    (held?.ok && held.email) || '',
  );
  if (typed === null) return;
  const email = typed.trim().toLowerCase();
  if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email) || email.length > LONGEST)
    return tell("That doesn't look like an email address — check it and try again.");
  const answer = await kinhaven.relay.setAccountEmail(email).catch(() => null);
  if (!answer?.ok) return tell(answer?.error || 'Could not save that just now — try again in a moment.');
  toast('Account email saved');
  await _renderAcctEmail();
}

function read() {
  return kinhaven.relay.accountEmail().catch(() => null);
}

/** A question that failed never reads as if there were no address. */
function lineOf(answer: Awaited<ReturnType<typeof read>>): Html {
  if (!answer?.ok)
    return html`<span class="faint">
      Couldn't check just now —
      ${
        _sync.relay.authLost
          ? 'this computer has lost access to the family account'
          : reason(answer?.error, 'no connection')
      }.
      It'll try again next time you open Settings.
    </span>`;
  const { email, has, bounced } = answer;
  if (email)
    return html`<b>${email}</b>${
        bounced &&
        html`<p class="bad">
          ⚠️ Our last message to this address came back. Please check it — it's how we'd tell you before cloud
          copies are removed.
        </p>`
      }`;
  if (has) return html`<span class="faint">Set by the family admin.</span>`;
  return html`<span class="row">
    <span class="bad">No address on file.</span>
    <button class="button small" data-do="editAccountEmail">Add an address</button>
  </span>`;
}
