// A phone asks this computer to mail an issue of the archive: phones hold no photos in full size.

import type { Newsletter } from '../../shared/document';
import type { Result } from '../../shared/result';
import { inboxAddress } from '../core/family-account';
import { fewAtOnce } from '../core/few-at-once';
import { getNewsletterSubscribers } from '../people/recipients';
import { readBack } from './kept-item';
import { buildNewsletterEmailPayload, eachOnce, fitForMail } from './mail';

export async function sendArchivedNewsletter(
  issue: Newsletter | undefined,
): Promise<Result<{ sent?: number }>> {
  if (!issue) return { ok: false, error: 'no newsletter' };
  const to = eachOnce(getNewsletterSubscribers());
  if (!to.length) return { ok: false, error: 'no subscribers' };
  const commentTo = inboxAddress();
  if (!commentTo) return { ok: false, error: 'inbox not set' };
  const { month = '', year = '' } = issue;
  const items = await fewAtOnce(issue.items ?? [], readBack);
  const title = issue.title || 'Family newsletter';
  const fit = await fitForMail({ title, month, year, items, qr: '', code: '', commentTo });
  const answer = await kinhaven.relay.newsletterSend({ ...buildNewsletterEmailPayload(fit), to });
  return answer.ok
    ? { ok: true, sent: answer.sent ?? to.length }
    : { ok: false, error: answer.error ?? 'failed' };
}
