// `kinhaven://` links. Any page, mail or program can open one, so a link only ever opens a screen, a form or a question.

import { $, toast } from '../core/basics';
import { openConfirm } from '../core/dialogs';
import { call, isProvided } from '../core/hooks';
import { _joinDoorForThisMachine, openJoinDoor } from './join-screen';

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
  if (!isProvided('toggleNewsletterSubscriber')) return;
  const stop = (): void => {
    void call('toggleNewsletterSubscriber', email, false);
    toast('Unsubscribed ✓');
  };
  openConfirm(`Stop sending your family’s newsletter to ${email}?`, stop, 'Stop sending');
}
