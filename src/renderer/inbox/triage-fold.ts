// Lays what the family did with its mail, on whichever device, over the inbox of this computer.

import type { InboxItem, TriageEntry } from '../../shared/document';
import { asTime } from '../../shared/ops-reducer/foreign';
import { myRole } from '../core/basics';
import { saveInbox, state } from '../core/state';
import { _inboxHandled, dismissEmail, markReopened } from './item';
import { triageOf } from './triage';

/**
 * E-mails that left the inbox because the relay says that somebody dealt with them. What became of them may be heard only
 * after that: then they come back, filed or waiting again.
 */
export const putAside = new Set<InboxItem>();

/** Runs before each drawing of the inbox. It tells nobody anything: what it applies, everybody has heard. */
export function _applyTriageToInboxDesk(): void {
  const me = myRole();
  let changed = false;
  const gone = new Set<InboxItem>();
  for (const item of putAside) {
    const { f, ft } = triageOf(item) ?? {};
    if (!f && !ft) continue;
    state.inbox.unshift(item);
    putAside.delete(item);
  }
  for (const item of state.inbox) {
    const entry = triageOf(item);
    if (!entry) continue;
    if (entry.r?.[me] && item.read !== true) changed = item.read = true;
    if (file(item, entry) || reopen(item, entry)) changed = true;
    if (isLater(entry.d, item) && !_inboxHandled(item)) gone.add(item);
  }
  for (const item of gone) dismissEmail(item);
  if (gone.size) state.inbox = state.inbox.filter((item) => !gone.has(item));
  if (changed || gone.size) void saveInbox();
}

function file(item: InboxItem, { f }: TriageEntry): boolean {
  if (!f || (_inboxHandled(item) && !isElsewhere(item, f)) || !isLater(f.t, item)) return false;
  const folder = state.config.folders?.find(({ name }) => name === f.n);
  item.filed = true;
  item.status = 'filed';
  item.folderName = f.n || item.folderName || 'a folder';
  item.folderId = folder?.id;
  item.filedAt = f.t || Date.now();
  // Whoever filed it says when the relay may let go of it: its files may still be on their way there.
  item.keepOnRelay = true;
  dismissEmail(item);
  return true;
}

/** Taken back and filed once more, before any of it was heard here. */
function isElsewhere({ filed, filedAt, folderName }: InboxItem, f: NonNullable<TriageEntry['f']>): boolean {
  return !!filed && f.t > asTime(filedAt) && !!f.n && f.n !== folderName;
}

function reopen(item: InboxItem, { f, ft }: TriageEntry): boolean {
  if (f || !isLater(ft, item) || item.status === 'actioned') return false;
  if (_inboxHandled(item) && asTime(item.filedAt) >= asTime(ft)) return false;
  markReopened(item, ft);
  return true;
}

/** An e-mail that is back in the inbox only heeds what was done with it since. */
function isLater(at: number | undefined, { reopenedAt }: InboxItem): boolean {
  return asTime(at) > asTime(reopenedAt);
}
