// The last card, reached only past everything else.

import { tell as tellAll } from '../../core/forms/dialogs';
import { call } from '../../core/hooks';
import { html, type Html } from '../../core/markup';
import { askText } from '../../core/forms/small-forms';
import { state } from '../../core/state';
import { _sync } from '../../core/sync-state';
import { refresh } from '../../core/views';
import { keepsArchive } from '../../sharing/stays-here';
import { entry, type Card } from '../card';
import { reason, say } from '../message';

const KEPT =
  'The archive on THIS computer has not been touched — those are your own files and they are still there. Kinhaven here has simply stopped syncing.';

const IN_DOUBT =
  'The relay’s answer was lost, so it isn’t known whether your account was deleted. This page says so once it is known; you can also ask again. The archive on this computer is untouched.';

/** From here: no card offers anything of it any more. */
export function isAccountDeleted(): boolean {
  return !!_sync.relay.deleted;
}

export const leaving: Card = {
  draw() {
    const isArchive = keepsArchive();
    if (isArchive || state.config.isCoParent) return entry('🗑', 'Leaving Kinhaven', whoCan(isArchive));
    if (isAccountDeleted())
      return entry('🗑', 'Delete my family account', html`<p>Your family account has been deleted.</p>`);
    return entry(
      '🗑',
      'Delete my family account',
      html`<p>
          Permanently deletes your family's account and everything stored in your private cloud — for you
          <b>and</b> your co-parent, on every device that signs in.
          <b class="accent">This cannot be undone:</b>
          your archive is encrypted, so we can't check it over first and we hold no copy of our own.
        </p>
        <p>
          <b>The archive on this computer is NOT deleted.</b> Those are your own files and they stay exactly
          where they are — Kinhaven here simply stops syncing. Delete them yourself if you want them gone.
        </p>
        <div class="top">
          <button class="button bad" id="delAcctBtn" data-do="deleteFamilyAccount" data-live>
            Delete my account…
          </button>
        </div>
        <p id="delAcctMsg" class="message" role="status" data-live></p>`,
    );
  },
  actions: { deleteFamilyAccount: (button) => deleteFamilyAccount(button as HTMLButtonElement) },
};

function whoCan(isArchive: boolean): Html {
  return html`<p class="quiet">
      ${
        isArchive
          ? 'This computer is an archival copy, not the family account. To close the account, use the phone that runs the family.'
          : `Deleting the whole family account can only be done by the parent who set it up — it would remove their copy too. Ask them, or write to ${kinhavenSettings.supportAddress}.`
      }
    </p>
    <p class="quiet">Whatever you decide, the archive already on this computer is yours and stays here.</p>`;
}

export async function deleteFamilyAccount(button: HTMLButtonElement): Promise<void> {
  const tell = (words: string, tone?: 'bad' | 'accent'): void => say('delAcctMsg', words, tone);
  const typed = await askText('Delete your family account? Type DELETE to confirm.', 'DELETE');
  if (typed === null) return tell('');
  if (typed.trim().toUpperCase() !== 'DELETE')
    return tell('Not deleted — you need to type DELETE exactly.', 'accent');

  const usual = button.textContent;
  button.disabled = true;
  button.textContent = 'Deleting…';
  tell('Deleting…');
  const answer = await kinhaven.relay
    .deleteAccount()
    .catch((error: Error) => ({ ok: false as const, error: error.message }));
  button.disabled = false;
  button.textContent = usual;
  if ('isUnknown' in answer) return tell(IN_DOUBT, 'accent');
  if (!answer.ok)
    return tell(`${reason(answer.error, 'Something went wrong')} — nothing was deleted.`, 'bad');
  tell('');
  // From now on the page speaks of no account.
  await call('refreshSyncStatus');
  await tellAll(outcome(answer).join('\n\n'));
  refresh('settings');
}

function outcome({ already, unlinkedOnly }: { already?: true; unlinkedOnly?: boolean }): string[] {
  if (already)
    return [
      "This family's account had already been deleted — from another device.",
      `There is nothing left to delete. ${KEPT}`,
    ];
  if (unlinkedOnly)
    return ['Only this computer was disconnected. Your family account itself was not deleted.', KEPT];
  return [
    'Your family account has been deleted.',
    'Every device is signed out now, and the copy stored in your private cloud is being erased.',
    KEPT,
  ];
}
