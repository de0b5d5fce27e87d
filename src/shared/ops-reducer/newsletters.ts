// What a phone asks of a newsletter: delete it, note that it went out, send it, save it.

import { append, find, remove, replace } from './by-id';
import type { Fold } from './fold';
import { asId, asTime, ensureList, isRecord, listIn, type Fields } from './foreign';

export function newsletterOp(state: Fields, op: Fields, fold: Fold, id: string): boolean {
  const newsletters = ensureList(state, 'newsletters');
  switch (op.op) {
    case 'delete':
      if (!remove(newsletters, id)) return false;
      fold.effect({ persist: 'newsletters' }, { render: 'newsletter' });
      return true;
    case 'mark-sent': {
      const issue = find(newsletters, id);
      if (!issue || issue.sent) return false;
      issue.sent = true;
      issue.sentAt = fold.now();
      markPublished(state, issue);
      fold.effect({ persist: 'newsletters' }, { persist: 'events' }, { render: 'newsletter' });
      return true;
    }
    case 'send':
      // The issue counts as sent once the host has sent it.
      if (id) fold.effect({ newsletter: { mode: 'send', id } });
      return false;
    case 'save':
      return isRecord(op.newsletter) && saveIssue(state, newsletters, op.newsletter, op, fold);
    default:
      return false;
  }
}

function saveIssue(state: Fields, newsletters: unknown[], record: Fields, op: Fields, fold: Fold): boolean {
  const issue = issueOf(record, fold);
  const id = asId(issue.id);
  const held = find(newsletters, id);
  if (held) {
    issue.sent = Boolean(issue.sent || held.sent);
    issue.sentAt = held.sentAt || issue.sentAt;
    replace(newsletters, id, issue);
  } else {
    append(newsletters, issue);
  }
  const alreadySent = Boolean(op.alreadySent);
  fold.effect(
    { persist: 'newsletters' },
    { render: 'newsletter' },
    // A save that is delivered again never sends again.
    { newsletter: { mode: 'save', entryId: id, alreadySent, send: !held && Boolean(op.send) } },
  );
  if (alreadySent) {
    issue.sent = true;
    issue.sentAt = asTime(record.sentAt) || fold.now();
    markPublished(state, issue);
    fold.effect({ persist: 'events' });
  }
  return true;
}

function issueOf(record: Fields, fold: Fold): Fields {
  const items = [...listIn(record, 'items')];
  const issue: Fields = {
    id: asId(record.id) || `nl-${fold.now()}`,
    sentAt: asTime(record.sentAt) || fold.now(),
    title: record.title || 'Family newsletter',
    month: record.month || '',
    year: record.year || '',
    items,
    html: record.html || '',
    publishedEventIds: items.map((item) => (isRecord(item) ? asId(item.eventId) : '')).filter(Boolean),
    sent: false,
  };
  if (record.received) {
    // Another family's issue is never offered for sending to this family's readers.
    Object.assign(issue, { received: true, fromFamily: record.fromFamily || '', sent: true });
  }
  return issue;
}

/** The moments of an issue that went out are used up. */
function markPublished(state: Fields, issue: Fields): void {
  const events = listIn(state, 'events');
  for (const id of listIn(issue, 'publishedEventIds')) {
    const moment = find(events, asId(id));
    if (moment) moment.newsletterPublished = true;
  }
}
