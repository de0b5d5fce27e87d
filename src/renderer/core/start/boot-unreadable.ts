// Records that can't be read, told in words. An empty welcome screen would invite a parent to set up anew, over a family
// that is all still there.

import { $, showScreen } from '../basics';
import { openDialog } from '../forms/dialogs';
import { call } from '../hooks';
import { html, render, type Html } from '../markup';
import { HOST, saveConfig, state } from '../state';

/** Without these two a computer looks as if it had never met a family. */
const IDENTITY = ['config', 'family'];

/**
 * Remembers across starts that one of them was lost: by the next start a fresh record stands in its place and nothing
 * else tells this computer from a new one.
 */
const LOST_MARK = 'kh-family-unreadable';

/** No other device has these. */
const OWN = new Set(['pairing', 'inbox', 'dismissedEmails', 'listOps']);

const WORDS: { readonly [key: string]: string } = {
  family: 'children',
  events: 'moments',
  people: 'contacts',
  inbox: 'mail',
  dismissedEmails: 'list of deleted mail',
  newsletters: 'newsletters',
  lists: 'lists and recipes',
  listOps: 'changes that wait for the next sync',
  lettersCards: 'letters and cards',
  memory: 'remembered senders',
};

/** The records that couldn't be read, to be asked once the document is loaded. */
export async function unreadableRecords(): Promise<string[]> {
  const damaged = await kinhaven.storage.damaged();
  // One whose children were lost still has its moments, and gets the children back like all that is missing.
  const isThere = state.family.length > 0 || state.events.length > 0;
  const belongsToFamily = state.config.setupComplete === true && isThere;
  if (belongsToFamily) localStorage.removeItem(LOST_MARK);
  else if (IDENTITY.some((key) => damaged.includes(key))) localStorage.setItem(LOST_MARK, '1');
  if (!belongsToFamily) return localStorage.getItem(LOST_MARK) ? IDENTITY : [];
  await noteLost(damaged.filter((key) => !OWN.has(key)));
  return damaged;
}

async function noteLost(damaged: readonly string[]): Promise<void> {
  const { config } = state;
  const known = config._lostRecords;
  const lost = known ? 'gone' : damaged.length ? 'maybe' : undefined;
  if (!lost || (lost === known && !damaged.length)) return;
  config._lostRecords = lost;
  if (damaged.includes('events')) config._lostMoments = Date.now();
  await saveConfig();
}

/**
 * To call on a computer that hears from no other one, once all moments are read. With those from before the loss the timeline is
 * back; what was saved since stands in a fresh one.
 */
export async function foundAgain(): Promise<void> {
  const { config, events } = state;
  const since = config._lostMoments;
  if (!since || config.accountId || !events.some(({ addedAt = since }) => addedAt < since)) return;
  delete config._lostMoments;
  await saveConfig();
}

/** The host didn't answer for the records at all. */
export function tellCannotLoad(): void {
  tell(
    html`<h1>Kinhaven couldn’t read your family’s records</h1>
      <p>Nothing was changed. Quit Kinhaven and open it again.</p>`,
  );
}

/** Takes the place of a new computer's welcome. */
export function tellNotNew(): void {
  tell(
    html`<h1>Kinhaven can’t read which family this ${HOST} belongs to</h1>
      <p>
        Nothing was deleted: your family’s photos and records are still here, and the damaged file is kept
        beside them.
      </p>
      <p>
        Quit Kinhaven and open it again. If you see this once more, reconnect this ${HOST} with a fresh invite
        from your family. What is here stays.
      </p>
      <button class="button gold" data-do="openJoinDoor" data-door="archive">
        I have a new invite — reconnect
      </button>
      ${call('restoreDoor', true)}
      <p class="small faint">${kinhavenSettings.supportAddress} helps.</p>`,
  );
}

/** The family is there, but not all that it has. */
export function tellUnreadable(keys: readonly string[]): void {
  const records = keys.filter((key) => key !== 'pairing');
  if (records.length < keys.length) tellUnpaired();
  if (!records.length) return;
  const lost = new Intl.ListFormat('en-AU').format(records.map((key) => WORDS[key] ?? key));
  openDialog(
    html`<h2>Some of your family’s records couldn’t be read</h2>
      <p>Kinhaven couldn’t read your ${lost}, so you see less here than your family has.</p>
      <p>
        Nothing was deleted: each damaged file is kept beside the others. Quit Kinhaven and open it again.
        What is still missing then comes back from your family’s phones and other computers, if you have any
        connected. It is in your last backup too, and ${kinhavenSettings.supportAddress} helps.
      </p>
      <div class="end"><button class="button" data-do="closeDialog">OK</button></div>`,
    { width: 480, level: 220 },
  );
}

/** Turned on anew, sync would begin a second family, and the phones would stay behind in the first. */
function tellUnpaired(): void {
  openDialog(
    html`<h2>This ${HOST} has lost its connection to your family</h2>
      <p>
        Kinhaven couldn’t read the file that connects it with your phones and other computers. Everything that
        is here stays, but nothing new is sent or received.
      </p>
      <p>
        To connect it again, click “finish pairing” or “not synced” at the foot of the sidebar and enter a
        code from another device of your family, or follow a fresh invite. Don’t turn on sync anew: that would
        start a second family.
      </p>
      <div class="end"><button class="button" data-do="closeDialog">OK</button></div>`,
    { width: 480, level: 220 },
  );
}

function tell(message: Html): void {
  render($('welcome'), html`<div class="empty">${message}</div>`);
  showScreen('s-welcome');
}
