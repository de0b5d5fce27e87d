// Files an e-mail: its attachments, or else its words, go into a folder, its dates onto the calendar, and the next mail of its
// sender is known to belong there. All of that is on disk before the e-mail counts as filed.

import type { Child, Folder, InboxItem, MailFiling, Milliseconds } from '../../../shared/document';
import { wordsOfMail } from '../../../shared/mail-text';
import { $, toast } from '../../core/basics';
import { call } from '../../core/hooks';
import { emitSyncOp } from '../../core/outbox';
import { learnSenderFolder } from '../../core/family/sender-rules';
import { state } from '../../core/state';
import { refresh } from '../../core/views';
import { createCustomFolder } from '../../folders/actions';
import { NOT_SAVED } from '../../sharing/change';
import { _folderIsLocalOnly, folderById, isKeptToAdmin } from '../../sharing/folders';
import { keepsArchive } from '../../sharing/stays-here';
import { analyzeEmail, needsAnalysis } from '../analysis';
import { keepMail } from '../change';
import { markFiled, subjectOf, writerEmail } from '../item';
import { eventNotesFrom } from '../screen/event-notes';
import { bringWords } from '../pages';
import { areDatesOld, readDates } from '../proposals';
import { takeWritten } from '../screen/date-row';
import { cardOf, drawInbox, itemById } from '../screen/record';
import { tellFiled } from '../triage';
import { childNamed, isForAll, onlyChild } from '../children';
import { addDates } from './filed-dates';
import { fileAttachments, fileNote, type Landed } from './filed-moments';
import { choicesFor, folderWanted, showFiling, type Choices } from './filing-controls';
import { isOnDisk } from './into-folder';
import { lateWords, lostWords, noteLate } from './late-files';
import { _currentEmailId, closeEmailModal } from './opened';
import { moveAlong, tellWhere } from './refiled';
import { khDeskSaveRecipe } from './save-recipe';

const DISK_FULL = 'this computer’s disk takes nothing. Make some room and try again.';

/** A double click is one wish. */
const underWay = new Set<string>();

/** As its control says, or with what a parent chose beside the open e-mail, or by its suggestion. */
export async function fileEmailInKinhaven(id: string, said: Choices = {}): Promise<void> {
  const item = itemById(id);
  if (!item) return toast('Email not found');
  if (underWay.has(id)) return;
  underWay.add(id);
  try {
    await file(item, { ...choicesFor(id), ...said });
  } finally {
    underWay.delete(id);
  }
}

/** Without a look at it: into the folder that the control names, or else where its suggestion points. */
export async function quickFile(id: string, folderId?: string): Promise<void> {
  const item = itemById(id);
  if (!item) return;
  try {
    if (!item.suggestion || needsAnalysis(item)) await analyzeEmail(item);
  } catch (error) {
    console.warn('An e-mail is filed without a fresh suggestion:', error);
  }
  const folder = folderById(folderId)?.name;
  await fileEmailInKinhaven(id, folder ? { folder } : {});
}

/** Whether a parent is filing it here right now. */
export function isBeingFiled(relayId: string): boolean {
  return state.inbox.some((item) => item.relayId === relayId && underWay.has(item.id));
}

async function file(item: InboxItem, choices: Choices): Promise<void> {
  const place = _currentEmailId === item.id ? $('emailSuggestions') : cardOf(item.id);
  if (!takeWritten(item, place)) return;
  const wanted = folderWanted(choices.folder ?? item.suggestion);
  if (wanted.startsWith('rcp:')) {
    if (_currentEmailId === item.id) closeEmailModal();
    return khDeskSaveRecipe(item.id, wanted.slice('rcp:'.length));
  }
  const putBack = showFiling(item.id);
  try {
    if (!(await bringWords(item))) return putBack();
    const known = new Set(state.config.folders);
    // The other parent's computer files an e-mail of the relay's too, and makes the same folder for it.
    const folder = await createCustomFolder(wanted, '', undefined, item.relayId ? { isShared: true } : {});
    if (!folder) throw new Error(DISK_FULL);
    const name = choices.child ?? item.suggestion?.relatedTo ?? '';
    const kid = childNamed(name);
    const filing = filingOf(item, folder, kid ?? (isForAll(name) ? onlyChild() : undefined));
    const before = await moveAlong(filing);
    const landed = await fileAttachments(filing, item.attachments ?? []);
    if (!landed.count) await fileNote(filing, noteOf(item, filing.summary, landed));
    if (areDatesOld(item)) readDates(item);
    if (!choices.withoutDates) await addDates(item, filing.kidId, before);
    if (!(await isOnDisk(folder.id)) || !(await noteLate(filing, landed.late))) throw new Error(DISK_FULL);
    await settle(item, folder, filing, {
      childName: kid?.name ?? '',
      landed,
      isNew: !known.has(folder) && !isKeptToAdmin(folder.id),
    });
    if (choices.remember !== false)
      learnSenderFolder(writerEmail(item), folder.id, folder.name ?? '', kid?.name);
  } catch (error) {
    putBack();
    toast(`Filing failed: ${(error as Error).message}`);
  }
}

function filingOf(item: InboxItem, folder: Folder, kid: Child | undefined): MailFiling {
  const { relayId = '', suggestion, date, fromName, from } = item;
  return {
    relayId,
    folderId: folder.id,
    kidId: kid?.id ?? null,
    summary: suggestion?.tldr || subjectOf(item) || 'Filed from email',
    from: fromName || from || '',
    ts: date || new Date().toISOString(),
    at: Date.now(),
  };
}

/** The e-mail's own words, and what became of its files when none of them came. */
function noteOf(item: InboxItem, summary: string, { lost }: Landed): string {
  const words = wordsOfMail(item);
  const note = words && words !== summary ? `${summary}\n\n${words}` : summary;
  if (!lost.length) return note;
  const files = `${lost.length} attachment${lost.length > 1 ? 's' : ''}`;
  return `${note}\n\n(Couldn't retrieve ${files} — re-forward the email if you need the file.)`;
}

/** The e-mail is filed, here and on every device. */
async function settle(
  item: InboxItem,
  folder: Folder,
  filing: MailFiling,
  { childName, landed, isNew }: { childName: string; landed: Landed; isNew: boolean },
): Promise<void> {
  const { id: folderId, name: folderName = '', icon } = folder;
  markFiled(item, { folderId, folderName, at: filing.at });
  item.keepOnRelay = landed.late.length > 0;
  const saved = await keepMail({
    handled: [item],
    tell: () => {
      tellFiled(item, !isKeptToAdmin(folderId));
      tellOfFiling(item, folder, { summary: filing.summary, childName, at: filing.at });
      tellWhere(filing);
    },
    draw: () => {
      if (_currentEmailId === item.id) closeEmailModal();
      refresh(`folder-${folderId}`);
      drawInbox();
      call('renderFolderStrip');
      call('updateInboxBadge');
    },
  });
  const missing = landed.late.length ? lateWords(landed.late) : landed.lost.length && lostWords(landed.lost);
  const where = `✓ Filed in ${icon || '📁'} ${folderName}`;
  const more = [
    isNew && !keepsArchive() && 'Both parents see this new folder and all that you put there.',
    missing,
  ]
    .filter(Boolean)
    .join(' ');
  toast(saved ? (more ? `${where}. ${more}` : `${where} — find it under “Filed & done”`) : NOT_SAVED);
}

/** By this the family's other computer files it too. Its dates travel with the calendar. */
function tellOfFiling(
  item: InboxItem,
  folder: Folder,
  { summary, childName, at }: { summary: string; childName: string; at: Milliseconds },
): void {
  const { relayId, subject = '', attachments = [], fromName = '' } = item;
  // Nothing in such a folder leaves this computer.
  if (!relayId || _folderIsLocalOnly(folder.id)) return;
  try {
    emitSyncOp({
      kind: 'file-email-op',
      relayId,
      subject,
      summary,
      fullBody: wordsOfMail(item),
      attachments,
      folderName: folder.name ?? '',
      folderId: folder.id,
      childName,
      dates: [],
      notes: eventNotesFrom(item),
      senderEmail: writerEmail(item),
      senderName: fromName,
      updatedAt: at,
    });
  } catch (error) {
    console.error('The other computer doesn’t hear of a filing:', error);
  }
}
