// Files of filed e-mails that couldn't be brought in at once: the relay wasn't reached, or the disk was full. Its copy of the
// e-mail stays until they are here. Each check of the mailbox tries again.

import type { EmailAttachment, InboxItem, LateFiling, MailFiling } from '../../../shared/document';
import { toast } from '../../core/basics';
import { saveConfig, state } from '../../core/state';
import { keepMail } from '../change';
import { _inboxHandled } from '../item';
import { fileAttachments } from './filed-moments';
import { isOnDisk } from './into-folder';

/** Answers whether the disk has it. Only then may the e-mail count as filed: nothing else remembers the files. */
export async function noteLate(filing: MailFiling, late: readonly EmailAttachment[]): Promise<boolean> {
  const others = (state.config._lateMailFiles ?? []).filter(({ relayId }) => relayId !== filing.relayId);
  const files = late.map(({ id, name, type }) => ({ id, name, type }));
  if (!files.length && others.length === (state.config._lateMailFiles?.length ?? 0)) return true;
  state.config._lateMailFiles = files.length ? [...others, { ...filing, files }] : others;
  return saveConfig();
}

let isFetching = false;

export async function fetchLateFiles(): Promise<void> {
  if (isFetching) return;
  isFetching = true;
  try {
    for (const filing of state.config._lateMailFiles ?? []) await fetchFilesOf(filing);
  } finally {
    isFetching = false;
  }
}

async function fetchFilesOf({ files, ...filing }: LateFiling): Promise<void> {
  const { late, lost } = await fileAttachments(filing, files);
  if (late.length === files.length || !(await isOnDisk(filing.folderId))) return;
  if (lost.length) toast(lostWords(lost));
  if (!(await noteLate(filing, late)) || late.length) return;
  const { relayId, folderId, received: filedElsewhere } = filing;
  const item = state.inbox.find((each) => each.relayId === relayId);
  if (item) delete item.keepOnRelay;
  const handled: InboxItem = item ?? { id: '', relayId, status: 'filed', folderId, filedElsewhere };
  // Taken back into the inbox meanwhile, it isn't dealt with.
  await keepMail({ handled: _inboxHandled(handled) ? [handled] : [] });
}

export function lateWords(late: readonly EmailAttachment[]): string {
  const itself = late.length > 1 ? 'themselves' : 'itself';
  return `${named(late.map(({ name }) => name || 'attachment'))} couldn’t be fetched yet and will follow by ${itself}.`;
}

export function lostWords(lost: readonly string[]): string {
  return `${named(lost)} can’t be had any more — re-forward the email if you need ${lost.length > 1 ? 'them' : 'it'}.`;
}

function named(names: readonly string[]): string {
  return names.length > 1 ? `${names.length} attachments` : `“${names[0]}”`;
}
