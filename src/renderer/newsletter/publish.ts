// The dialog in which an issue goes out: to whom, and now or later.

import type { RelayAnswer } from '../../shared/bridge/relay-rail';
import { $, toast } from '../core/basics';
import { dateAndTime } from '../core/dates';
import { dateField, dayIn } from '../core/forms/date-field';
import { openDialog, titled, type Dialog } from '../core/forms/dialogs';
import { inboxAddress } from '../core/family/family-account';
import { chip } from '../core/forms/fields';
import { call } from '../core/hooks';
import { html, render, update } from '../core/markup';
import { _sendBlockedByLockout } from '../notices/blocked-send';
import { undrawnWords } from '../photo-editor/outgoing';
import { _nlItems, _nlMeta, draftIssue, keepingPhotos, type DraftMeta } from './draft';
import { noteMail, withoutSecondMail } from './got-it';
import { photosOf, type Issue } from './issue';
import { buildNewsletterEmailPayload, fitForMail } from './mail';
import { leftOutWords, madeToGo, NONE_LEFT } from './may-go';
import { closeNLPreview } from './preview';
import { isAddingContact, pubAddContact, pubRenderRecipients, pubSelectedEmails } from './recipients';
import { _clearNLDraft, saveNLDraft } from './saved-drafts';
import { pubLoadScheduled } from './scheduled';
import { readyToKeep } from './sent';

const HOUR = 3_600_000;
const SOONEST = 60_000;

let dialog: Dialog | null = null;
let _pubWhen: 'now' | 'later' = 'now';
/** What the go button says meanwhile: one mail at a time, also when the dialog is opened again. */
let underWay = '';

export function publishNow(): void {
  publish('now');
}

export function publishLater(): void {
  publish('later');
}

function publish(when: typeof _pubWhen): void {
  if (!_nlItems?.length) return toast('Add at least one moment first');
  closeNLPreview();
  openPublish();
  pubSetWhen(when);
}

export function openPublish(): void {
  if (!_nlItems || !_nlMeta) return toast('Generate the newsletter first');
  closePublish();
  dialog = openDialog(
    html`${titled('📤 Publish newsletter')}
      <p class="quiet">
        Sent from your private family address. Recipients can reply with comments straight into your inbox.
      </p>
      <div role="group" aria-labelledby="pubWhoLabel">
        <span id="pubWhoLabel" class="field-label">Who's it going to — tap to toggle</span>
        <div id="pubWho" class="nl-who"></div>
        <div class="nl-new">
          <input id="pubName" class="field" placeholder="Name" aria-label="Name" />
          <input
            id="pubEmail"
            class="field"
            type="email"
            placeholder="grandma@mail.example"
            aria-label="Email address"
            data-on-enter="pubAddContact"
          />
          <button class="button" data-do="pubAddContact">＋ Add</button>
        </div>
      </div>
      <div class="nl-when">
        <div class="labelled">
          <span>When</span>
          <div id="pubWhen" class="chips" role="group" aria-label="When"></div>
        </div>
        <label id="pubAtRow" class="labelled">
          <span>Send at</span>
          ${dateField({ id: 'pubAt', value: hourAhead(), withTime: true })}
        </label>
        <small id="pubNote">Kinhaven's relay sends it at this time — your computer can be off.</small>
      </div>
      <div class="end">
        <button class="button bare" data-do="closeDialog">Cancel</button>
        <button id="pubGo" class="button gold" data-do="doPublish"></button>
      </div>
      <section id="pubJobs" class="nl-jobs" hidden></section>`,
    { width: 580, className: 'nl-publish', onClose: () => (dialog = null) },
  );
  pubSetWhen('now');
  pubRenderRecipients();
  void pubLoadScheduled();
}

export function closePublish(): void {
  dialog?.close();
}

export function pubSetWhen(mode: string): void {
  _pubWhen = mode === 'later' ? 'later' : 'now';
  const isLater = _pubWhen === 'later';
  update(
    $('pubWhen'),
    html`${chip('pubSetWhen', 'now', 'Publish now', !isLater)}
    ${chip('pubSetWhen', 'later', 'Schedule for later', isLater)}`,
  );
  for (const id of ['pubAtRow', 'pubNote']) $(id)!.hidden = !isLater;
  drawGo();
}

export async function doPublish(): Promise<void> {
  const issue = draftIssue();
  const meta = _nlMeta;
  if (!underWay && issue && meta) await keepingPhotos(issue, () => send(issue, meta));
}

async function send(issue: Issue, meta: DraftMeta): Promise<void> {
  // Somebody is typed in below the list, and not on it yet. Nothing goes out before a parent sees who gets it.
  if (isAddingContact()) return pubAddContact();
  const picked = pubSelectedEmails();
  if (!picked.length) return toast('Pick at least one recipient');
  if (!inboxAddress())
    return toast("Your family email address isn't registered yet — open Inbox settings first");
  const sendAt = _pubWhen === 'later' ? timeTyped() : 0;
  if (sendAt === null) return;
  const to = await withoutSecondMail(meta, picked);
  if (underWay || !to.length) return;

  setUnderWay(sendAt ? 'Scheduling…' : 'Sending…');
  try {
    await hand(issue, meta, to, sendAt);
  } catch (error) {
    toast(`Publish error: ${(error as Error).message}`);
  } finally {
    setUnderWay('');
  }
}

/** Hands the issue to the relay, which sends it now or at its time. Only then it counts as sent. */
async function hand(issue: Issue, meta: DraftMeta, to: string[], sendAt: number): Promise<void> {
  // If it can't be sent, nothing is lost.
  await saveNLDraft(true);
  let keep = async (): Promise<void> => undefined;
  let undrawn = '';
  const { made: mail, leftOut } = await madeToGo(issue, async (going) => {
    const fit = await fitForMail(going);
    undrawn = undrawnWords(fit.items.flatMap(photosOf));
    keep = await readyToKeep(going, { child: meta.child, scheduledFor: sendAt });
    return { ...buildNewsletterEmailPayload(fit), to };
  });
  if (leftOut === issue.items.length) return toast(NONE_LEFT);
  const { relay } = kinhaven;
  const answer: RelayAnswer<{ sent: number; failed: number }> = sendAt
    ? await relay.newsletterSchedule({ ...mail, sendAt })
    : await relay.newsletterSend(mail);
  if (answer.authLost) return _sendBlockedByLockout(answer);
  if (!answer.ok) return toast(`${sendAt ? 'Schedule' : 'Send'} failed: ${answer.error || 'unknown'}`);
  const { failed = 0, sent = to.length - failed } = answer;
  if (!sent) return toast('Send failed: none of these addresses took it');

  noteMail(meta, to, sendAt || Date.now(), failed);
  // It says that they can reply.
  void call('letWritersIn', to);
  await keep();
  await _clearNLDraft(meta);
  if (!sendAt) {
    toast(`${sentWords(sent, failed)}${leftOutWords(leftOut)}${undrawn}`);
    return closePublish();
  }
  toast(`✓ Scheduled for ${dateAndTime(sendAt)}${leftOutWords(leftOut)}${undrawn}`);
  void pubLoadScheduled();
  if (dialog) pubSetWhen('now');
}

function sentWords(sent: number, failed: number): string {
  return `✓ Sent to ${sent} ${sent === 1 ? 'recipient' : 'recipients'}${failed > 0 ? ` · ${failed} failed` : ''}`;
}

/** Null when it can't be; the parent has heard why. */
function timeTyped(now = Date.now()): number | null {
  const at = new Date(dayIn('pubAt')).getTime();
  if (!at) toast('Pick a date & time');
  else if (at < now + SOONEST) toast('Pick a time at least a minute from now');
  else return at;
  return null;
}

/** The start of the hour that it will be in an hour, as the field takes it. */
function hourAhead(now = Date.now()): string {
  const at = new Date(now + HOUR);
  const two = (number: number): string => String(number).padStart(2, '0');
  return `${at.getFullYear()}-${two(at.getMonth() + 1)}-${two(at.getDate())}T${two(at.getHours())}:00`;
}

function setUnderWay(words: string): void {
  underWay = words;
  drawGo();
}

function drawGo(): void {
  const button = $<HTMLButtonElement>('pubGo');
  if (!button) return;
  button.disabled = !!underWay;
  const usual = _pubWhen === 'later' ? '⏳ Schedule' : '📤 Publish now';
  render(button, underWay ? html`<span class="spinner"></span> ${underWay}` : html`${usual}`);
}
