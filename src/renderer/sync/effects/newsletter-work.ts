// The newsletters that a phone has written or wants to have sent: only this computer has the full-size photos, and the
// means to mail them.

import type {
  Config,
  Milliseconds,
  Newsletter,
  NewsletterItem,
  NewsletterWork,
} from '../../../shared/document';
import { asId, asTime, isRecord, listIn, mapIn, put, type Fields } from '../../../shared/ops-reducer/foreign';
import { toast } from '../../core/basics';
import { inboxAddress } from '../../core/family/family-account';
import { fewAtOnce } from '../../core/few-at-once';
import { call } from '../../core/hooks';
import { _photoSrc } from '../../core/outbox';
import { state } from '../../core/state';
import { toSave } from '../../core/records/to-save';
import { noteSent, useUp } from '../../moments/newsletter';
import { SHOWN, smaller } from '../../photo-editor/outgoing';
import { isAdmins, mailsForPhones } from '../../sharing/author';
import { forBothParents, mayGo } from '../../sharing/door';
import type { Arrivals } from '../arrivals';
import { saveArrived } from './calendar-writes';

type ToMail = NonNullable<Config['_toMail']>[string];

/** What the parent was told of them. */
const said: { at: Milliseconds; words: string }[] = [];

export async function doNewsletterWork(work: NewsletterWork, op: Fields, arrivals: Arrivals): Promise<void> {
  const issue = state.newsletters.find(({ id }) => id === (work.mode === 'send' ? work.id : work.entryId));
  if (!issue) return;
  if (work.mode === 'save') {
    // Without items there is nothing to draw: another family's newsletter is its page, and phones have no more of ours.
    if (hasItems(op)) await layOut(issue);
    arrivals.newsletters = true;
    toSave('newsletters');
    if (work.alreadySent || !work.send) return;
  }
  const at = asTime(op.ts) || Date.now();
  put((state.config._toMail ??= {}), issue.id, { at, heardAt: Date.now(), mode: work.mode });
  toSave('config');
}

/**
 * To call before a phone's issue is folded, and the answer after that: one that is here keeps what it was drawn from, and its page
 * with the large photos.
 */
export function keepIssue(op: Fields): () => void {
  const { id, ...told } = mapIn(op, 'newsletter');
  const findIssue = () => state.newsletters.find((issue) => issue.id === id);
  const held = op.op === 'save' && !hasItems(op) ? findIssue() : undefined;
  return () => {
    const issue = findIssue();
    if (!held || !issue) return;
    const { sent, sentAt, html } = issue;
    const said = Object.entries(told).filter(([name, value]) => value && /^(title|month|year)$/.test(name));
    Object.assign(issue, held, Object.fromEntries(said), { sent, sentAt, html: held.html || html });
    const published = new Set(op.alreadySent ? held.publishedEventIds : []);
    for (const moment of state.events) if (published.has(moment.id)) moment.newsletterPublished = true;
  };
}

function hasItems(op: Fields): boolean {
  return listIn(mapIn(op, 'newsletter'), 'items').length > 0;
}

/**
 * Mails what phones asked for, once everything that arrived is folded: another computer may have done it meanwhile, and says
 * so further on. What isn't this computer's to mail waits, should the one that goes first never come back.
 */
export async function mailForPhones(arrivals: Arrivals, arrived: readonly Fields[]): Promise<void> {
  const { _toMail: waiting = {} } = state.config;
  for (const { op, id, ts } of arrived) {
    if (op !== 'mark-sent' || !(asTime(ts) >= asTime(mapIn(waiting, asId(id)).at))) continue;
    delete waiting[asId(id)];
    toSave('config');
  }
  for (const [id, asked] of Object.entries(waiting)) {
    const issue = state.newsletters.find((each) => each.id === id);
    const isDone = !issue || isSent(issue, asked.at);
    if (!isDone && !(await mailsForPhones(asked.at, asked.heardAt))) continue;
    if (!isDone && !(await wentOut(issue, asked.at))) await mailNow(issue, asked, arrivals);
    delete waiting[id];
    toSave('config');
  }
}

/** A request can be delivered twice; relatives get one mail. */
function isSent({ sent, sentAt }: Pick<Newsletter, 'sent' | 'sentAt'>, askedAt: Milliseconds): boolean {
  return !!sent && askedAt <= (sentAt ?? 0);
}

/** Another computer of hers has mailed it and told the phones. Rejects while that can't be read. */
async function wentOut(issue: Newsletter, askedAt: Milliseconds): Promise<boolean> {
  if (!isAdmins()) return false;
  const answer = await kinhaven.relay.snapshotRead();
  if (!answer.ok) throw new Error(answer.error);
  const told = listIn(answer.snapshot ?? {}, 'newsletters')
    .filter(isRecord)
    .find(({ id }) => id === issue.id) as Newsletter | undefined;
  if (!told || !isSent(told, askedAt)) return false;
  noteSent(issue, told.sentAt);
  toSave('newsletters');
  return true;
}

async function mailNow(issue: Newsletter, { at, mode }: ToMail, arrivals: Arrivals): Promise<void> {
  const answer = await mail(issue);
  if (!answer.ok) {
    const reason = answer.error || 'failed';
    say(
      mode === 'send'
        ? `Phone asked to email the newsletter — ${reason}`
        : `Saved as a draft — email failed: ${reason}`,
    );
    return;
  }
  // The phone's clock may be ahead.
  noteSent(issue, Math.max(Date.now(), at));
  // What stayed here can go another time.
  useUp(new Set((issue.publishedEventIds ?? []).filter((id) => mayGo(id, 'relatives'))));
  arrivals.newsletters = arrivals.events = true;
  toSave('newsletters', 'events', 'config');
  // At once: after a power cut nothing else would tell that it went out.
  await saveArrived();
  // It has the id of the issue, as the phone's own request had: an ordinary push would take it for sent.
  const told = { kind: 'newsletter-op', op: 'mark-sent', id: issue.id, ts: issue.sentAt };
  await kinhaven.relay.pushFull(forBothParents([told])).catch(() => undefined);
  const readers = mode === 'send' ? `${answer.sent ?? 'the'} family` : 'the family';
  say(`📧 Newsletter emailed to ${readers} ✓ (from phone)${answer.leftOut ?? ''}`);
}

function say(words: string): void {
  said.push({ at: Date.now(), words });
  toast(words);
}

/** What a pass says at its end would cover it at once. */
export function toldOfMailSince(since: Milliseconds): string[] {
  return said.filter(({ at }) => at >= since).map(({ words }) => words);
}

async function mail(
  issue: Newsletter,
): Promise<{ ok: boolean; error?: string; sent?: number; leftOut?: string }> {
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
