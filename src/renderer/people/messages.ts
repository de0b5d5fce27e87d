// Writing to a contact: the computer's own mail or messages program opens, addressed, and the parent presses send.

import type { Leaving } from '../../shared/leaving';
import { toast } from '../core/basics';
import { shareUrl } from '../newsletter/referral-code';
import { byHand } from '../sharing/door';
import { numberOf, personById } from './contacts';
import { familyLabel } from './family-label';

/** A text to somebody without a number becomes an e-mail. */
export async function messagePerson(id: string, channel: string): Promise<void> {
  const person = personById(id);
  if (!person) return;
  const { name, email } = person;
  const written = numberOf(person);
  const number = phoneNumber(written);
  if (channel === 'sms' && number)
    await openOutside(
      byHand(`sms:${number}`),
      `Opening a text to ${name} — type and send from your phone/Messages`,
      `This computer has no program for text messages. ${name}’s number is ${written}`,
    );
  else if (email) await openOutside(byHand(mailTo(email)), `Opening an email to ${name}`, noMail(email));
}

/** A ready-written e-mail that asks somebody to follow the family. */
export async function inviteToFollow(name: string, email: string, canContribute: boolean): Promise<void> {
  if (!email) return toast('Add their email first');
  const label = familyLabel();
  const subject = `You're invited to follow ${label} on Kinhaven`;
  const reply = canContribute
    ? '\nYou can also send photos and messages straight into the children’s story: just reply to any newsletter, or write to me at this address, and I’ll set it up.\n'
    : '';
  const body = `Hi ${name},

I keep a private, encrypted archive of the children growing up, with an app called Kinhaven.

I'd love to share a little newsletter with you.${reply}
And if you'd ever like to keep your own family's memories this way:
${shareUrl()}

Love,
${label}`;
  await openOutside(
    byHand(`${mailTo(email)}?subject=${encodeURIComponent(subject)}&body=${encodeURIComponent(body)}`),
    `Invite opened for ${name || email} — press send when ready`,
    noMail(email),
  );
}

/** What can be dialled of a number as somebody typed it; blank when nothing can. */
export function phoneNumber(typed = ''): string {
  // "+44 (0)20 …": the zero is for callers at home.
  return typed.replace(/^(\s*\+[\d\s]+)\(0\)/, '$1').replace(/[^\d+]/g, '');
}

/** Contacts come from other devices too: an address must not bring further receivers along. */
export function mailTo(...emails: string[]): string {
  return `mailto:${emails.map(encodeURIComponent).join(',')}`;
}

function noMail(email: string): string {
  return `This computer has no program for email. Their address is ${email}`;
}

/** The system takes its time to say that it knows no such program. */
export async function openOutside(address: Leaving<string>, opening: string, refused: string): Promise<void> {
  if (opening) toast(opening);
  await kinhaven.system.openUrl(address).catch(() => toast(refused));
}
