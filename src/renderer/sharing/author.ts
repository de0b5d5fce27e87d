// Whether this computer speaks for the family. Of the computers of the parent who set it up one writes what the phones read,
// says on the relay who may see its media, lets go there of what was deleted, and sends newcomers their copy: the one that
// joined first of those that are in use. All of them send up what is added on them.

import type { Roster } from '../../shared/bridge/relay-mailbox';
import type { Milliseconds } from '../../shared/document';
import { asTime } from '../../shared/ops-reducer/foreign';
import type { Result } from '../../shared/result';
import { _sync } from '../core/sync-state';
import { readPhonesCopy } from './lacking';
import { keepsArchive } from './stays-here';
import { isReplaced, otherComputers } from './other-computers';

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
/**
 * How long the one that speaks can be off before the next one of hers takes over. It loses nothing by that: each reads what
 * the phones have before it speaks.
 */
const SILENT = DAY;
/** How long a computer can be off before the other parent's does its work. */
const OUT_OF_USE = 14 * DAY;
/** Another one may have spoken while this one slept, so it reads the phones' copy again well before it would count as off. */
const READ_EVERY = SILENT / 2;

let isSpeaking = false;
/** Whether another one of hers does, as the relay's list said last. */
let isBehind = false;
/** As the relay knows this computer. One that joined by the other parent's code can't tell by itself. */
let ownRole: unknown = 'admin';
/** When this computer last read what the phones have. */
let read = { at: 0, account: '', phoneLeads: false };
let reading: Promise<void> | undefined;

/** Whether it belongs to the parent who set the family up: the relay takes media from no other. */
export function isAdmins(): boolean {
  return !_sync.relay.coParent && !keepsArchive() && ownRole === 'admin';
}

export function isAuthor(): boolean {
  return isSpeaking && isAdmins();
}

/** Whether her phones get what is hers alone from another device, and not from here. False until a pass could tell. */
export function isUnheardByPhones(): boolean {
  return isAdmins() && !isSpeaking && (isBehind || read.phoneLeads);
}

/**
 * Asked on every pass. Whoever begins to speak reads first what the phones have; rejects while that can't be read, and then
 * this computer says nothing.
 */
export async function becomesAuthor(roster: Result<Roster>): Promise<boolean> {
  if (roster.ok) ownRole = roster.devices[roster.self]?.role ?? 'admin';
  const isNext = isFirst(roster, { isOffAfter: SILENT });
  if (roster.ok) isBehind = !isNext;
  if (!isAdmins() || !isNext) {
    isSpeaking = false;
    read.at = 0;
    // What goes out to one that was away, and what is said of that, depends on it.
    const isOneOwed = roster.ok && Object.values(roster.roster).some(({ seedDue }) => seedDue);
    if (isAdmins() && isOneOwed) _sync.phoneLeads ||= await doesPhoneLead(0);
    return false;
  }
  const { account } = _sync.relay;
  const age = Math.abs(Date.now() - read.at);
  if (account !== read.account || age > (read.phoneLeads ? HOUR : READ_EVERY)) {
    reading ??= readPhonesCopy().then((phoneLeads) => {
      read = { at: Date.now(), account, phoneLeads };
      _sync.phoneLeads = phoneLeads;
      isSpeaking = !phoneLeads;
    });
    await reading.finally(() => (reading = undefined));
  }
  return isAuthor();
}

/** The relay says that a phone holds the family's authority. Within the hour it is asked again. */
export function yieldToPhone(): void {
  isSpeaking = false;
  read = { at: Date.now(), account: _sync.relay.account, phoneLeads: true };
  _sync.phoneLeads = true;
}

/**
 * Whether a mail that a phone asks for is this computer's to send. Each of the family's hears of it, and one sends it: the
 * first of those of the parent who set the family up, or else of the other parent's. Once a phone leads the family his go before
 * hers, for one of hers has become its archive and may send nothing. Nobody can tell which: when it is its turn, it says so, and
 * whoever goes after it sends the mail an hour later.
 */
export async function mailsForPhones(
  askedAt: Milliseconds = 0,
  heardAt: Milliseconds = Date.now(),
): Promise<boolean> {
  const answer = await kinhaven.relay.devices();
  const role = answer.ok ? answer.devices[answer.self]?.role : undefined;
  const own = { role: role ?? (_sync.relay.coParent ? 'coparent' : 'admin') };
  const next = { ...own, order: ['coparent', 'admin', 'archive'] };
  if (keepsArchive()) return answer.ok && isFirst(answer, next);
  const isNext = isFirst(answer, { ...next, passedOver: Math.abs(Date.now() - heardAt) / HOUR });
  const isFirstNow = isFirst(answer, own);
  if (isFirstNow === isNext) return isNext;
  // Whoever would send it reads anew: all have to go by the same order.
  return (await doesPhoneLead(isFirstNow ? Infinity : askedAt)) ? isNext : isFirstNow;
}

/** When it was last read that no phone does, and in which account. */
let noPhoneLed = { at: 0, account: '' };

/** "No" counts for an hour, if it was read after `since`. Rejects while the phones' copy can't be read. */
async function doesPhoneLead(since: Milliseconds): Promise<boolean> {
  const { account } = _sync.relay;
  const { at } = noPhoneLed;
  if (noPhoneLed.account === account && at >= since && Math.abs(Date.now() - at) < HOUR) return false;
  const answer = await kinhaven.relay.snapshotRead();
  if (!answer.ok) throw new Error(answer.error);
  const { cp, flip } = answer.snapshot ?? {};
  // It was handed over, and the phone has not yet written anything.
  const leads = cp === 1 || !!flip;
  if (!leads) noPhoneLed = { at: Date.now(), account };
  return leads;
}

/** Whether that computer speaks for the family, as far as the relay's list tells. */
export function speaks(id: string, roster: Roster): boolean {
  const role = roster.devices[id]?.role ?? 'admin';
  return role === 'admin' && isFirst({ ...roster, ok: true, self: id }, { isOffAfter: SILENT });
}

/** Whether this is a computer of the admin's beside the one that speaks. */
export function isBeside({ devices, self }: Roster): boolean {
  return devices[self]?.role === 'admin' && !isAuthor();
}

/**
 * Whether this is the other parent's computer that fills one of the admin's, when none of hers is left that could: she had to
 * begin anew, or came later than he did.
 */
export function standsIn(answer: Roster): boolean {
  const { roster, devices, self } = answer;
  const his = Object.entries(roster).filter(([id]) => devices[id]?.role !== 'admin');
  const among = { ...answer, ok: true as const, roster: Object.fromEntries(his) };
  return devices[self]?.role === 'coparent' && isFirst(among, { role: 'coparent' });
}

interface Among {
  /** Whose computer this is. */
  role?: unknown;
  /** Whose computers go first; the others' don't count. */
  order?: readonly unknown[];
  /** How long one can be off and still go first. */
  isOffAfter?: Milliseconds;
  /** How many have had their turn. */
  passedOver?: number;
}

/** By the relay's own times, whatever this computer's clock says. */
function isFirst(
  answer: Result<Roster>,
  { role = 'admin', order = ['admin', role], isOffAfter = OUT_OF_USE, passedOver = 0 }: Among = {},
): boolean {
  // An older relay has no such list, and knows one computer of hers.
  if (!answer.ok) return isSpeaking || answer.error === 'devices 404';
  const { roster, devices, self } = answer;
  // Its first pull puts this computer there.
  if (!roster[self]) return !Object.keys(roster).length;
  const joinedAt = (id: string) => asTime(roster[id]?.joinedAt);
  const seenAt = (id: string) => {
    const { at, lastPush } = devices[id] ?? {};
    return Math.max(...[at, lastPush, roster[id]?.rejoinedAt, roster[id]?.joinedAt].map(asTime));
  };
  const isBefore = (id: string) =>
    joinedAt(id) < joinedAt(self) || (joinedAt(id) === joinedAt(self) && id < self);
  const before = order.slice(0, order.indexOf(role));
  const ahead = otherComputers(answer).filter(([id]) => {
    const { role: itsRole, at, deniedAt } = devices[id] ?? {};
    const isOver = isReplaced(id, answer) || seenAt(self) - seenAt(id) >= isOffAfter;
    const goesFirst = itsRole === role ? isBefore(id) : before.includes(itsRole);
    const mayCome = goesFirst && asTime(deniedAt) <= asTime(at);
    return mayCome && !isOver;
  });
  return ahead.length <= passedOver;
}
