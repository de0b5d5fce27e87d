// An issue as an e-mail: the page itself, with its photos attached. Mail programs drop what is written into the markup.

import type { EmailPayload } from '../../shared/bridge/relay-rail';
import { familyLabel } from '../people/family-label';
import { attachmentOf, drawnTogether } from '../photo-editor/outgoing';
import { photosOf, subjectOf, type Issue } from './issue';
import { renderNewsletterHTML } from './page';

export type IssueMail = Omit<EmailPayload, 'to'>;

/** The issue with photos that one mail can carry, and that tell nothing but what they show. */
export async function fitForMail(issue: Issue): Promise<Issue> {
  const places = issue.items.flatMap((item) => photosOf(item).map((_, i) => item.files?.[i] ?? ''));
  const photos = [...(await drawnTogether(issue.items.flatMap(photosOf), places))];
  const items = issue.items.map((item) => ({ ...item, imgs: photos.splice(0, photosOf(item).length) }));
  return { ...issue, items };
}

export function buildNewsletterEmailPayload(issue: Issue): IssueMail {
  const attachments: NonNullable<IssueMail['attachments']> = [];
  const items = issue.items.map((item, i) => {
    const imgCids = photosOf(item).map((photo, j) => {
      const attachment = attachmentOf(photo, `photo${i}_${j}`, `nlimg${i}_${j}`);
      if (attachment) attachments.push(attachment);
      return attachment?.contentId ?? '';
    });
    return { ...item, imgCids };
  });
  const code = attachmentOf(issue.qr, 'code', 'nlcode');
  if (code) attachments.push(code);
  const qr = code ? `cid:${code.contentId}` : issue.qr;
  return {
    subject: subjectOf(issue),
    html: renderNewsletterHTML({ ...issue, items, qr }),
    text: items.flatMap(({ text }) => text?.trim() || []).join('\n\n'),
    fromName: familyLabel(),
    attachments,
  };
}

/** Two contacts may share an address, and get one mail. */
export function eachOnce(addresses: readonly string[]): string[] {
  return [...new Map(addresses.map((address) => [address.trim().toLowerCase(), address.trim()])).values()];
}
