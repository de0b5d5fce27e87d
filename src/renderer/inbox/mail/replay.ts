// An e-mail that was filed on another device is filed here too, by the same rules and into the folder of the same name.

import type { FileEmailOp, Folder, InboxItem, MailFiling } from '../../../shared/document';
import { asId, asText, asTime, isRecord, listIn, type Fields } from '../../../shared/ops-reducer/foreign';
import { call } from '../../core/hooks';
import { learnSenderFolder } from '../../core/family/sender-rules';
import { state } from '../../core/state';
import { createCustomFolder } from '../../folders/actions';
import { NOT_SAVED } from '../../sharing/change';
import { folderById } from '../../sharing/folders';
import { keepMail } from '../change';
import { markFiled } from '../item';
import { readAttachment } from '../listing';
import { drawInbox } from '../screen/record';
import { childNamed, onlyChild } from '../children';
import { addEntry, emailEventId } from '../entries';
import { isBeingFiled } from './file-email';
import { fileAttachments, fileNote, type Landed } from './filed-moments';
import { isOnDisk } from './into-folder';
import { noteLate } from './late-files';

const FOLDER_ID = /^f_\w+$/;
const DAY = /^\d{4}-\d{2}-\d{2}$/;
const TIME = /^\d{2}:\d{2}$/;

export async function applyFileEmailOp(op: FileEmailOp): Promise<void> {
  const relayId = asId(op.relayId);
  // It was filed here as well, or the other computer's moments came first.
  if (!relayId || isBeingFiled(relayId) || state.events.some(({ emailId }) => emailId === relayId)) return;
  const folder = await folderOf(op, relayId);
  if (!folder) throw new Error(NOT_SAVED);

  const { subject, summary, fullBody, senderName, senderEmail } = op;
  const child = childNamed(op.childName);
  const filing: MailFiling = {
    relayId,
    folderId: folder.id,
    kidId: (child ?? (op.childName ? undefined : onlyChild()))?.id ?? null,
    summary: summary || subject || 'Filed from email',
    from: senderName || senderEmail || '',
    ts: new Date().toISOString(),
    at: asTime(op.updatedAt) || Date.now(),
    received: true,
  };
  const landed = await fileAttachments(
    filing,
    (listIn(op as object as Fields, 'attachments') as Fields[]).map(readAttachment),
  );
  if (!landed.count)
    await fileNote(filing, fullBody ? `${summary || subject || ''}\n\n${fullBody}`.trim() : filing.summary);
  await addDates(op, filing);
  if (!(await isOnDisk(folder.id)) || !(await noteLate(filing, landed.late))) throw new Error(NOT_SAVED);
  await settle(filing, folder, landed);
  if (senderEmail) learnSenderFolder(senderEmail, folder.id, folder.name ?? '', child?.name);
  call('renderFolderStrip');
}

/**
 * The family has it once: a new one gets the id that it has where the e-mail was filed, or else one that every device makes of
 * the e-mail, for both parents. A computer tells of a folder that both see before it files anything there: one that isn't here
 * is kept to the admin, and stays so on all computers of hers.
 */
async function folderOf({ folderName, folderId }: FileEmailOp, relayId: string): Promise<Folder | null> {
  const told = asId(folderId);
  const isTold = FOLDER_ID.test(told);
  const id = isTold ? told : `f_${relayId.replace(/\W/g, '')}`;
  const isDead = Object.hasOwn(state.config.deletedFolders ?? {}, id);
  const name = asText(folderName).trim() || 'Inbox notes';
  return (
    folderById(told) ??
    createCustomFolder(name, '', undefined, isDead ? {} : { id, ...(!isTold && { isShared: true }) })
  );
}

/** The device that filed it has told everybody. Here the relay is told too, which a phone may have left to others. */
async function settle(
  { relayId, at }: MailFiling,
  { id, name = '' }: Folder,
  { late }: Landed,
): Promise<void> {
  const item = state.inbox.find((each) => each.relayId === relayId);
  if (item) markFiled(item, { folderId: id, folderName: name, at });
  const handled: InboxItem = item ?? { id: '', relayId, status: 'filed', folderId: id };
  Object.assign(handled, { keepOnRelay: late.length > 0, filedElsewhere: true });
  await keepMail({ handled: [handled], draw: drawInbox });
}

/** Both parents' computers add them, and so under one id each. */
async function addDates(op: FileEmailOp, { relayId, kidId }: MailFiling): Promise<void> {
  const notes = asText(op.notes);
  const { events, deleted } = state.calendar;
  for (const [i, each] of listIn(op as object as Fields, 'dates').entries()) {
    const date = isRecord(each) ? asText(each.date) : '';
    const id = `cal-${emailEventId(relayId, `d${i}`)}`;
    if (!isRecord(each) || !DAY.test(date) || [...events, ...deleted].some((held) => held.id === id))
      continue;
    const time = asText(each.time);
    const title = asText(each.title) || op.subject || 'Event';
    try {
      await addEntry({ date, title, time: TIME.test(time) ? time : null }, { kidId, notes, id });
    } catch (error) {
      console.error('A date of an e-mail stays off the calendar:', error);
    }
  }
}
