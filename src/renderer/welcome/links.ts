// `kinhaven://` links. Any page, mail or program can open one, so a link only ever opens a screen, a form or a question.

import { $, attempt, toast } from '../core/basics';
import { dialogsClosed, isDialogOpen, openConfirm } from '../core/forms/dialogs';
import { call } from '../core/hooks';
import { _joinDoorForThisMachine, openJoinDoor } from './join-screen';

let last: Promise<unknown> = Promise.resolve();

/** Follows a link once no dialog is open: what a parent is writing keeps the keyboard, and no screen opens behind it. */
export function followLinkSoon(link: string): void {
  last = last.then(() => attempt('Following a link', () => follow(link)));
}

async function follow(link: string): Promise<void> {
  if (isDialogOpen()) {
    toast('That link opens as soon as this is closed');
    await dialogsClosed();
  }
  followLink(link);
}

export function followLink(link: string): void {
  const invite = /join/i.test(link) && /(?:invite=|#join=)([0-9a-f]{16,64})/i.exec(link)?.[1];
  if (invite) return openInvite(invite);
  const [action, first, second] = link.replace(/kinhaven:\/\//i, '').split('/');
  if (action === 'write-letter' && first) call('openLetterModal', first);
  if (action === 'reply-newsletter' && first && second) call('openReplyModal', first, second);
  if (action === 'unsubscribe' && first) askToUnsubscribe(decodeURIComponent(first));
}

/** Nothing is joined yet: the access code comes by another way. */
function openInvite(id: string): void {
  openJoinDoor(_joinDoorForThisMachine());
  const field = $<HTMLInputElement>('joinInviteId');
  if (field) field.value = id;
  setTimeout(() => $('joinAccessCode')?.focus(), 50);
}

function askToUnsubscribe(email: string): void {
  const stop = (): void => {
    void call('toggleNewsletterSubscriber', email, false);
    toast('Unsubscribed ✓');
  };
  openConfirm(`Stop sending your family’s newsletter to ${email}?`, stop, 'Stop sending');
}
