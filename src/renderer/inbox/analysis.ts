// What the app suggests for an e-mail: what it says in a line, the folder it belongs in and why, and whether
// it is worth keeping. All of it is worked out on this computer.

import type { InboxItem, Suggestion } from '../../shared/document';
import {
  _khDeskIsRecipe,
  _khDeskText,
  _senderEmail,
  categorizeEmail,
  cleanEmailContent,
  composeSummary,
  extractCost,
  extractLocation,
  extractRsvp,
  mayWantSomething,
} from '../../shared/mail-text';
import { ensureFolders } from '../core/records/ensure-folders';
import { bringPages } from '../core/records/mail-pages';
import { childOfRule, matchSenderRule } from '../core/family/sender-rules';
import { saveMemory, state } from '../core/state';
import { peopleWithEmail } from '../people/contacts';
import { folderById } from '../sharing/folders';
import { childNamed, isForAll } from './children';
import { _isReplyInboxItem, writerEmail, writerNamed } from './item';
import { areDatesOld, asWritten, readDates } from './proposals';

/** A suggestion of another version is worked out again. */
const VERSION = 17;
const OWN_RECIPES = 'rl-seed-your';

/**
 * Whether its suggestion is missing, of another version, or names a folder or a child that isn't there any more. An e-mail that had
 * nothing to read is not read again.
 */
export function needsAnalysis({ text, html, apart, attachments, suggestion }: InboxItem): boolean {
  if (!text && !html && !apart?.length && !attachments?.length) return false;
  if (!suggestion) return true;
  const { empty, _v, folderId, relatedTo } = suggestion;
  if (empty) return false;
  const isGone = (!!folderId && !folderById(folderId)) || (!isForAll(relatedTo) && !childNamed(relatedTo));
  return _v !== VERSION || isGone;
}

/** Reads the e-mail for what to do with it. The caller saves the inbox. */
export async function analyzeEmail(it: InboxItem): Promise<Suggestion> {
  await bringPages(it);
  if (areDatesOld(it)) readDates(it);
  return (it.suggestion = suggestionFor(it));
}

function suggestionFor(it: InboxItem): Suggestion {
  const content = cleanEmailContent(it);
  const hasFiles = !!it.attachments?.length;
  if (!content && !hasFiles) return { empty: true };

  ensureFolders(state.config);
  const { subject = '', text = '' } = it;
  const dates = (it.proposals ?? []).map(asWritten);
  const { folder, folderId, folderReason, child } = folderFor(it, content);
  const words = content || text;
  const location = extractLocation(words);
  const rsvp = extractRsvp(words);
  const keepWorthwhile = hasFiles || dates.length > 0;
  return {
    tldr: composeSummary({ subject, text: words }, { events: dates, location }),
    relatedTo: child || 'family',
    folder,
    folderId,
    folderReason,
    location,
    cost: extractCost(words),
    rsvp,
    // The cleaned text lacks the lines that name the sender of a forwarded e-mail.
    origSender: writerNamed(it),
    learn: [],
    keepWorthwhile,
    safeToDelete:
      !keepWorthwhile && !rsvp && !isRecipe(it) && !isLetter(it) && !mayWantSomething(_khDeskText(it)),
    analyzedAt: Date.now(),
    _v: VERSION,
  };
}

/** What somebody whom the family knows wrote to it may lie in no other mailbox. A partner forwards. */
function isLetter(it: InboxItem): boolean {
  const writers = peopleWithEmail(_senderEmail(it.from));
  return _isReplyInboxItem(it) || writers.some(({ relationship }) => relationship !== 'partner');
}

function isRecipe(it: InboxItem): boolean {
  return guarded('recipe', false, () => _khDeskIsRecipe(it, kinhavenSettings));
}

interface Choice {
  folder: string;
  folderId?: string;
  folderReason: string;
  /** Known only from where a parent filed such mail before. */
  child: string | null;
}

/** The words of an e-mail tell its folder, better still where its sender's mail went before, and a recipe is a recipe. */
function folderFor(it: InboxItem, content: string): Choice {
  const choice: Choice = {
    ...guarded('categorizeEmail', { folder: '' }, () => folderByWords(it, content)),
    folderReason: '',
    child: null,
  };
  guarded('senderRule', undefined, () => {
    const sender = writerEmail(it);
    const match = matchSenderRule(sender);
    if (!match) return;
    const { rule, folder } = match;
    Object.assign(choice, { folder: folder.name || rule.folderName, folderId: folder.id });
    choice.folderReason = `you've filed mail from ${sender} here before`;
    choice.child = childOfRule(rule) || null;
    rule.lastUsed = Date.now();
    void saveMemory();
  });
  const recipes = state.lists.recipes.lists;
  const list = recipes.find(({ id }) => id === OWN_RECIPES) ?? recipes[0];
  return list && isRecipe(it)
    ? { ...choice, folder: `rcp:${list.id}`, folderId: undefined, folderReason: '' }
    : choice;
}

/** The family's own folder where one is clearly meant, or the name of a new one. */
export function folderByWords(
  { subject = '' }: InboxItem,
  content: string,
): Pick<Choice, 'folder' | 'folderId'> {
  const folders = (state.config.folders ?? []).map(({ id, name }) => ({ id, name }));
  const { folderName, matchedExistingId, confidence } = categorizeEmail(subject, content, folders);
  const own = confidence > 0 && folders.find(({ id }) => id === matchedExistingId);
  return own && own.name ? { folder: own.name, folderId: own.id } : { folder: folderName };
}

/** A part that fails leaves the others of the suggestion as they are. */
function guarded<T>(what: string, otherwise: T, run: () => T): T {
  try {
    return run();
  } catch (error) {
    console.warn(`[analyze] ${what} failed:`, (error as Error).message);
    return otherwise;
  }
}
