// An issue as an e-mail: the page itself, with its photos attached. Mail programs drop what is written into the markup.

import type { EmailPayload } from '../../shared/bridge/relay-rail';
import { fewAtOnce } from '../core/few-at-once';
import { familyLabel } from '../people/family-label';
import { readable } from '../photo-editor/canvas';
import { attachmentOf, fitTogether } from '../photo-editor/outgoing';
import { photosOf, subjectOf, type Issue } from './issue';
import { renderNewsletterHTML } from './page';

export type IssueMail = Omit<EmailPayload, 'to'>;

/** The issue with photos that one mail can carry. Rejects when one can't be read any more: nobody would miss it in time. */
export async function fitForMail(issue: Issue): Promise<Issue> {
  const places = issue.items.flatMap((item) => photosOf(item).map((_, i) => item.files?.[i] ?? ''));
  const whole = await fewAtOnce(
    issue.items.flatMap(photosOf),
    async (photo, i) => photo || photoAt(places[i]!),
  );
  const photos = [...(await fitTogether(whole, places))];
  const items = issue.items.map((item) => ({ ...item, imgs: photos.splice(0, photosOf(item).length) }));
  return { ...issue, items };
}

async function photoAt(place: string): Promise<string> {
  return readable(place).catch(() => {
    throw new Error('One of the photos has been changed or deleted since. Generate the newsletter again.');
  });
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
