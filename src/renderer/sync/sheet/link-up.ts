// A computer that belongs to a family and has no key to its account: it came out of a backup, which holds none, or was
// unpaired. Turned on anew, sync would begin a second family, and the phones would stay behind in the first.

import { isRegistered } from '../../core/family/family-account';
import { openDialog } from '../../core/forms/dialogs';
import { html, type Html } from '../../core/markup';
import { HOST, state } from '../../core/state';
import { activeTransport } from '../../core/sync-state';
import { relayShowAccept } from './relay-pane';
import { closeSync, openSync } from './sheet';

/**
 * Leads such a computer back into its family, and answers whether it had to. At the start only one that came out of a
 * backup is asked: whoever unpaired theirs knows it.
 */
export async function askToLinkUp(isStart = false): Promise<boolean> {
  const { paired, account, authLost, coParent, archiveOnly, replaces, keystore } =
    await kinhaven.relay.status();
  if (paired || authLost || !(account || (!isStart && isRegistered(state.config.accountId)))) return false;
  // One that has its keys, and only can't open them now, is in the family. Whether the keystore that they need is another
  // computer's, or was only not started, a parent knows.
  const isHere = (await kinhaven.secrets.list()).some(({ service }) => service === 'relay-token');
  if (isHere && (isStart || keystore !== 'none')) return false;
  closeSync();
  const { card, close } = openDialog(
    html`${activeTransport() === 'folder' ? beyondFolder() : again()}
      ${
        !!replaces &&
        html`<p>
          Most of what your family has added meanwhile comes by itself then. Open Kinhaven once on each phone,
          so that it sends what may still wait there.
        </p>`
      }
      ${coParent || archiveOnly ? byInvite() : anew()}
      <div class="end">
        <button class="button bare" data-do="closeDialog">Later</button>
        <button class="button gold" data-do="enterFamilyCode">Enter a code</button>
      </div>`,
    { width: 500, level: 220 },
  );
  // What it leads to opens in its place.
  for (const button of card.querySelectorAll('button')) button.addEventListener('click', close);
  return true;
}

export async function enterFamilyCode(): Promise<void> {
  await openSync('relay');
  relayShowAccept();
}

function again(): Html {
  return html`<h2>Your archive is all here. Now link this ${HOST} up again</h2>
    <p>
      It isn’t connected to your family’s phones and other computers yet, so nothing new is sent or received.
      It takes two minutes: press <b>Enter a code</b> and paste the pairing code from a phone of yours that
      has your family.
    </p>`;
}

/** It is in step with the family, and may never have had a phone. */
function beyondFolder(): Html {
  return html`<h2>Does a phone of yours have your family already?</h2>
    <p>Then press <b>Enter a code</b> and paste its pairing code, so that it isn’t left behind.</p>`;
}

function byInvite(): Html | false {
  return html`<p class="quiet">
    You joined by an invite? A fresh one does it too.
    <button class="link" data-do="openJoinDoor">I have a new invite</button>
  </p>`;
}

function anew(): Html {
  return html`<p class="quiet">
    No other phone or computer of your own has your family? Then begin anew, with all that is here, and invite
    your co-parent.
    <button class="link" data-do="syncAnew">Turn on Sync anew</button>
  </p>`;
}
