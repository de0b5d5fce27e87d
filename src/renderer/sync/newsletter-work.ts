// The newsletters that a phone has written or wants to have sent: only this computer has the full-size photos, and the
// means to mail them.

import type { Newsletter, NewsletterItem, NewsletterWork } from '../../shared/document';
import { asTime, type Fields } from '../../shared/ops-reducer/foreign';
import { toast } from '../core/basics';
import { inboxAddress } from '../core/family-account';
import { fewAtOnce } from '../core/few-at-once';
import { call } from '../core/hooks';
import { _photoSrc } from '../core/outbox';
import { state } from '../core/state';
import { useUp } from '../moments/newsletter';
import { SHOWN, smaller } from '../photo-editor/outgoing';
import { mailsForPhones } from '../sharing/author';
import type { Arrivals } from './arrivals';
import { saveArrived, toSave } from './unsaved';

export async function doNewsletterWork(work: NewsletterWork, op: Fields, arrivals: Arrivals): Promise<void> {
  const issue = state.newsletters.find(({ id }) => id === (work.mode === 'send' ? work.id : work.entryId));
  if (!issue) return;
  if (work.mode === 'save') {
    await layOut(issue);
    arrivals.newsletters = true;
    toSave('newsletters');
    if (work.alreadySent || !work.send) return;
  }
  const askedAt = asTime(op.ts);
  // A request can be delivered twice; relatives get one mail.
  if (issue.sent && askedAt && askedAt <= (issue.sentAt ?? 0)) return;
  if (!(await mailsForPhones())) return;
  const answer = await mail(issue);
  if (!answer.ok) {
    const reason = answer.error || 'failed';
    toast(
      work.mode === 'send'
        ? `Phone asked to email the newsletter — ${reason}`
        : `Saved as a draft — email failed: ${reason}`,
    );
    return;
  }
  issue.sent = true;
  // The phone's clock may be ahead.
  issue.sentAt = Math.max(Date.now(), askedAt);
  useUp(new Set(issue.publishedEventIds));
  arrivals.newsletters = arrivals.events = true;
  toSave('newsletters', 'events', 'config');
  // At once: after a power cut nothing else would tell that it went out.
  await saveArrived();
  const readers = work.mode === 'send' ? `${answer.sent ?? 'the'} family` : 'the family';
  toast(`📧 Newsletter emailed to ${readers} ✓ (from phone)`);
}

async function mail(issue: Newsletter): Promise<{ ok: boolean; error?: string; sent?: number }> {
  try {
    return (await call('sendArchivedNewsletter', issue)) ?? { ok: false };
  } catch (error) {
    return { ok: false, error: (error as Error).message };
  }
}

/** Draws the issue again with this computer's photos; the phone had only small ones. */
async function layOut(issue: Newsletter): Promise<void> {
  issue.items = (issue.items ?? []).map(withPlace);
  try {
    const { title = 'Family newsletter', month = '', year = '' } = issue;
    const items = await fewAtOnce(issue.items, withPhoto);
    const page = { title, month, year, items, qr: '', code: '', commentTo: inboxAddress() ?? '' };
    issue.html = call('renderNewsletterHTML', page) || issue.html;
  } catch (error) {
    console.error('The newsletter keeps the page that the phone drew:', error);
  }
}

/** The moment's own photo stays where it lies. */
function withPlace(item: NewsletterItem): NewsletterItem {
  const photo = _photoSrc(state.events.find(({ id }) => id === item.eventId)?.photo) || item.img || '';
  const isFile = !photo.startsWith('data:');
  return {
    id: item.eventId || `t${Math.random().toString(36).slice(2)}`,
    kid: item.kid || 'Family',
    when: item.when || new Date().toISOString(),
    text: item.text || '',
    img: '',
    imgs: photo ? [isFile ? '' : photo] : [],
    files: photo ? [isFile ? photo : ''] : [],
  };
}

async function withPhoto(item: NewsletterItem): Promise<NewsletterItem> {
  const img = await smaller(item.imgs?.[0] ?? '', SHOWN, item.files?.[0]);
  return { ...item, img, imgs: img ? [img] : [] };
}
