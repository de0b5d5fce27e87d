// A phone asks this computer to mail an issue of the archive: phones hold no photos in full size.

import type { Newsletter } from '../../shared/document';
import type { Result } from '../../shared/result';
import { inboxAddress } from '../core/family/family-account';
import { fewAtOnce } from '../core/few-at-once';
import { call } from '../core/hooks';
import { getNewsletterSubscribers } from '../people/recipients';
import { undrawnWords } from '../photo-editor/outgoing';
import { photosOf } from './issue';
import { readBack } from './kept-item';
import { buildNewsletterEmailPayload, eachOnce, fitForMail } from './mail';
import { itemsOfPhone, leftOutWords, madeToGo, NONE_LEFT } from './may-go';

export async function sendArchivedNewsletter(
  issue: Newsletter | undefined,
): Promise<Result<{ sent?: number; leftOut?: string }>> {
  if (!issue) return { ok: false, error: 'no newsletter' };
  const to = eachOnce(getNewsletterSubscribers());
  if (!to.length) return { ok: false, error: 'no subscribers' };
  const commentTo = inboxAddress();
  if (!commentTo) return { ok: false, error: 'inbox not set' };
  const { month = '', year = '' } = issue;
  const title = issue.title || 'Family newsletter';
  const kept = { title, month, year, items: issue.items ?? [], qr: '', code: '', commentTo };
  let undrawn = '';
  const { made: mail, leftOut } = await madeToGo(
    kept,
    async (going) => {
      const items = await fewAtOnce(going.items, readBack);
      const fit = await fitForMail({ ...going, items });
      undrawn = undrawnWords(fit.items.flatMap(photosOf));
      return { ...buildNewsletterEmailPayload(fit), to };
    },
    itemsOfPhone,
  );
  if (leftOut && leftOut === kept.items.length) return { ok: false, error: NONE_LEFT };
  const answer = await kinhaven.relay.newsletterSend(mail);
  // It says that they can reply.
  if (answer.ok) void call('letWritersIn', to);
  return answer.ok
    ? { ok: true, sent: answer.sent ?? to.length, leftOut: leftOutWords(leftOut) + undrawn }
    : { ok: false, error: answer.error ?? 'failed' };
}
