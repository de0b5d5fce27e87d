// The dialog that invites the second parent. The invitation goes out in two pieces: the link by e-mail, and the access
// code, shown here once, by whatever other way the parents choose. Neither opens anything without the other.

import type { RelayAnswer } from '../../shared/bridge/relay-rail';
import { $, toast } from '../core/basics';
import { _copyText } from '../core/clipboard';
import { openDialog, titled, type Dialog } from '../core/forms/dialogs';
import { html, type Html } from '../core/markup';
import { saveConfig, state } from '../core/state';
import { refresh } from '../core/views';
import { byHand } from '../sharing/door';
import { _cpSharedFolders } from '../sharing/folders';
import { _renderCpFolderReview, folderReview } from './folder-review';
import { inviteMail, NAMELESS } from './invite-mail';
import './invite.css';
import { _refreshCpSeat } from './seat';

let dialog: Dialog | null = null;
/** Nobody can close the dialog now: the code of an invite that goes out must be seen. */
let isCreating = false;
/** Of the last invite that was made since the page started. */
let _cpLastJoinUrl = '';

export function openCoParentInvite(): void {
  if (isCreating) return;
  closeCoParentInvite();
  open(compose(), { width: 960, mayClose: () => !isCreating });
  _renderCpFolderReview();
  $('cpInviteEmail')?.focus();
}

export function closeCoParentInvite(): void {
  if (!isCreating) dialog?.close();
}

export async function sendCoParentInvite(): Promise<void> {
  const email = $<HTMLInputElement>('cpInviteEmail')?.value.trim().toLowerCase() ?? '';
  if (isCreating) return;
  if (!email.includes('@')) return toast('Enter a valid email address');
  setCreating(true);
  try {
    const folders = _cpSharedFolders().map(({ id, name, icon, type }) => ({
      id,
      name,
      icon: icon || '📁',
      type: type || 'custom',
    }));
    const invite = await kinhaven.relay.inviteGenerate({ model: 2, folders });
    if (!invite.ok) return toast(`Could not create invite: ${invite.error}`);
    noteInvited();
    const sent = await sendMail(email, invite.joinUrl);
    _cpLastJoinUrl = invite.joinUrl;
    reveal(invite.accessCode, statusOf(email, sent));
    toast(`✓ Invite ready · sharing ${folders.length} ${folders.length === 1 ? 'folder' : 'folders'}`);
    void _refreshCpSeat();
  } catch (error) {
    toast(`Error: ${(error as Error).message}`);
  } finally {
    setCreating(false);
  }
}

export async function cpCopyCode(): Promise<void> {
  const code = $('cpCode')?.textContent.trim();
  if (!code) return toast('No access code on screen — create a fresh invite');
  await _copyText(code, '✓ Code copied — send it to them separately from the link');
}

export async function cpCopyJoinLink(): Promise<void> {
  if (!_cpLastJoinUrl) return toast('No join link on hand — create a fresh invite');
  await _copyText(
    _cpLastJoinUrl,
    '✓ Join link copied — the code travels separately, never in the same message',
  );
}

function setCreating(now: boolean): void {
  isCreating = now;
  const form = $<HTMLFieldSetElement>('cpCompose');
  const button = $<HTMLButtonElement>('cpSend');
  if (form) form.disabled = now;
  if (button) button.textContent = now ? 'Creating secure invite…' : 'Create secure invite';
}

/** Ticks the step off in the family's first steps, unless something is noted there already. */
function noteInvited(): void {
  const steps = (state.config.onboard ??= {});
  if (steps['coparent']) return;
  steps['coparent'] = 'invited';
  void saveConfig();
  refresh('today');
}

/** The invite stands whatever becomes of its mail: a failure here must not keep its code from being shown. */
async function sendMail(to: string, joinUrl: string): Promise<RelayAnswer<{ failed: number }>> {
  const { admin, parentNames } = state.config;
  const children = state.family.map(({ name }) => name).filter(Boolean);
  const mail = inviteMail(
    admin?.name || parentNames?.admin || NAMELESS,
    children.join(', ') || 'your family',
    joinUrl,
  );
  try {
    return await kinhaven.relay.newsletterSend(byHand({ to: [to], ...mail }));
  } catch (error) {
    return { ok: false, error: (error as Error).message };
  }
}

function statusOf(email: string, { ok, failed, error }: RelayAnswer<{ failed: number }>): Html {
  const isSent = ok === true && !failed;
  return html`<div class="sent ${!isSent && 'failed'}" role="status">
    <p>
      ${
        isSent
          ? html`✅ Invite emailed to <b>${email}</b> — if it isn't in their inbox in a few minutes, have them
              check Spam/Junk, or copy the join link below and text it to them.`
          : html`⚠️ The invite exists but the email didn't send${error && html` (${error})`}. No problem —
            copy the join link below and text or message it to them instead.`
      }
    </p>
    <p class="quiet">
      Already have Kinhaven on their computer? No re-download — tell them: Settings → 👪 Co-parent → "Enter
      new invite", paste the link, then the code.
    </p>
  </div>`;
}

/** Only its own buttons close it: the code can't be shown again. */
function reveal(code: string, status: Html): void {
  dialog?.close();
  open(
    html`${title()}${status}
      <p>Now give them this one-time access code — by text or in person, not email.</p>
      <div class="access">
        <span class="label" id="cpCodeLabel">Access code</span>
        <output id="cpCode" aria-labelledby="cpCodeLabel">${code}</output>
        <div class="row">
          <button class="button gold" data-do="cpCopyCode" autofocus>Copy code</button>
          <button class="button" data-do="cpCopyJoinLink">Copy join link</button>
        </div>
      </div>
      <p class="quiet small">
        It unlocks the invite on their computer, works once and expires in 24 hours. We never see it. If it
        ever leaks, close this and send a fresh invite: the old one stops working.
      </p>
      <div class="end"><button class="button" data-do="closeCoParentInvite">Done</button></div>`,
    { width: 560, mayClose: () => false },
  );
}

function open(content: Html, options: { width: number; mayClose(): boolean }): void {
  dialog = openDialog(content, { ...options, className: 'invite', onClose: () => (dialog = null) });
}

function title(): Html {
  return html`<div class="titled">
    <h2>Invite your co-parent</h2>
    <button class="sign" data-do="closeCoParentInvite" aria-label="Close">×</button>
  </div>`;
}

function compose(): Html {
  return html`${titled('Invite your co-parent')}
    <fieldset id="cpCompose">
      <div class="columns">
        <div>
          <p>
            They install Kinhaven on their own computer and join your family account. Photos, folders,
            calendar and lists then sync between your two machines.
          </p>
          <div class="labelled">
            <label class="field-label" for="cpInviteEmail">Their email address</label>
            <input
              class="field"
              id="cpInviteEmail"
              type="email"
              autocomplete="off"
              aria-describedby="cpInviteHint"
              data-on-enter="sendCoParentInvite"
            />
            <p class="quiet small" id="cpInviteHint">
              Only a join link is emailed. The access code is shown to you, to pass on separately.
            </p>
          </div>
          <section>
            <h3>What they can do:</h3>
            <ul>
              <li>See and add to everything marked 👪 Both parents</li>
              <li>Capture moments from their own phone and computer, which sync back to you</li>
              <li>Create folders of their own, which arrive here as shared</li>
              <li class="not">
                Never see what you add to a 🔒 Admin only folder or mark private, nor change the sharing
                settings
              </li>
            </ul>
          </section>
          <section>
            <h3>You stay the admin.</h3>
            <p>
              Switch a folder to admin-only in Settings → Folder sharing and it stops syncing to them from
              that moment. Remove their access and their devices are locked out of all future sync. New
              folders start as 🔒 Admin only until you share them.
            </p>
          </section>
        </div>
        <div>
          ${folderReview()}
          <p class="honest">
            <b>The honest bit.</b> What you share lands decrypted on their computer and can’t be taken back.
            Stopping sharing stops the future, not the past.
          </p>
          <p>
            <b>The upside of two copies:</b> their machine becomes a living backup of everything you share.
          </p>
        </div>
      </div>
      <div class="end">
        <button class="button bare" data-do="closeDialog">Cancel</button>
        <button class="button gold" id="cpSend" data-do="sendCoParentInvite">Create secure invite</button>
      </div>
    </fieldset>`;
}
