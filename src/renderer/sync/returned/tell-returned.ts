// The relay keeps nothing for a computer that was away for too long, and the full copy that it gets then comes from the one
// that speaks for the family. Where that one was away itself, and for what it never heard of, every other computer sends once
// more what was made or changed on it, as it is now.

import type { Roster } from '../../../shared/bridge/relay-mailbox';
import type { Milliseconds } from '../../../shared/document';
import { asTime, mapIn, type Fields } from '../../../shared/ops-reducer/foreign';
import { myRole } from '../../core/basics';
import { saveConfig, state } from '../../core/state';
import { _sync } from '../../core/sync-state';
import { isAuthor, speaks } from '../../sharing/author';
import { forBothParents } from '../../sharing/door';
import { isDeletion, kindOf } from '../../sharing/kinds';
import { noteLeftOut } from '../../sharing/once-shared';
import {
  isPhone,
  isReplaced,
  otherComputers,
  owedSince,
  relayTime,
  type Device,
} from '../../sharing/other-computers';
import { buildSeedCorpus } from '../seed-corpus';

const DAY = 86_400_000;
/** How long the relay keeps what waits for a computer, and phones keep what they have sent. */
const MONTH = 30 * DAY;
/** How often it is noted that another computer is still there. */
const NOTED_EVERY = 7 * DAY;
/** Of these, phones keep whatever arrives last, however old. A new computer knows the children, and its moments say how they are. */
const LAST_COUNTS = ['family-op', 'names-op', 'health-share-op', 'event-cap', 'event-nl', 'event-folder'];
/** The lists from which something is deleted every day. */
const DAILY = ['todo', 'shopping'];

/**
 * All that is known here, for the family's other computers. The phones hear it too: where one leads, and this computer still waits
 * for what it missed, they know better. They would also take for new what they have deleted from their lists meanwhile. Recipes,
 * notes and letters go all the same: a new computer may get them from nobody else.
 */
export async function copyFor({ roster, self }: Roster): Promise<Fields[]> {
  const copy = await buildSeedCorpus();
  const { seedDue, rejoinedAt } = roster[self] ?? {};
  if (!_sync.phoneLeads || !seedDue) return copy;
  const isOld = ({ op, domain, item }: Fields) =>
    op === 'item' &&
    DAILY.includes(String(domain)) &&
    asTime((item as Fields).updatedAt) < asTime(rejoinedAt);
  // Whose health is private a new computer must know before anything is written on it.
  const isToBeKnown = (op: Fields) => isDeletion(op) || op.scope === 'private';
  return copy.filter((op) => isToBeKnown(op) || !(LAST_COUNTS.includes(String(op.kind)) || isOld(op)));
}

/** Answers whether anything went out. */
export async function tellReturned(answer: Roster): Promise<boolean> {
  const { roster, devices, self } = answer;
  const now = relayTime(answer);
  const heard = (state.config._heardUntil ??= {});
  const { coParentSeeded: seeded = {} } = state.config;
  const joinedAt = asTime(roster[self]?.joinedAt);
  // What a leading phone sent while both were off, nobody else has.
  const missedToo = (device: Device) =>
    !!_sync.phoneLeads && asTime(roster[self]?.rejoinedAt) > owedSince(device) - MONTH;
  const needy: string[] = [];
  let isNoted = false;
  for (const [id, device] of otherComputers(answer)) {
    // A new one of the parent who set the family up may stand in for one that broke, and gets no full copy then.
    const { at, role } = devices[id] ?? {};
    const missed = Math.max(owedSince(device), role === 'admin' ? asTime(device.joinedAt) : 0);
    // A full copy from here had all of it.
    if (missed > Math.max(heard[id] ?? joinedAt, seeded[id] ?? 0)) {
      needy.push(id);
    } else if (now - asTime(at) < DAY && now - (heard[id] ?? 0) > NOTED_EVERY) {
      heard[id] = now;
      isNoted = true;
    }
  }
  // 0 for a new one, which also lacks what has no time.
  const since = Math.max(0, Math.min(...needy.map((id) => heard[id] ?? 0)) - DAY);
  // Nobody else sends the one that speaks what the phones made while it was off. They tell it again for a month at most.
  const withOthers = since > 0 && needy.some((id) => speaks(id, answer));
  const own = needy.length ? (await copyFor(answer)).filter((op) => isOwn(op, since, withOthers)) : [];
  if (own.length && !(await kinhaven.relay.pushFull(forBothParents(own))).ok) return false;
  if (needy.length) noteLeftOut();
  for (const id of needy) {
    heard[id] = now;
    // All others get their copy from the one that speaks for the family. It has now what there is for it.
    if (roster[id]!.seedDue && speaks(id, answer) && !missedToo(roster[id]!)) void supplied(id);
  }
  if (isNoted || needy.length) await saveConfig();
  return own.length > 0;
}

/**
 * Whether a computer of the admin's joined when no other one of hers was in use: one that only sleeps is back within a day.
 * One that came out of a backup says at once that it needs a copy.
 */
export function isBereft(id: string, answer: Roster): boolean {
  const { roster, devices, self } = answer;
  const joinedAt = asTime(roster[id]?.joinedAt);
  const isHers = (each: string) => devices[each]?.role === 'admin';
  const isLeft = ([each]: [string, Device]) =>
    each !== id && isHers(each) && asTime(devices[each]?.at) > joinedAt;
  const isOld = asTime(devices[self]?.at) - joinedAt > DAY;
  const hasAsked = !!roster[id]?.seedDue && !roster[id]?.rejoinedAt;
  return isHers(id) && (isOld || hasAsked) && !otherComputers(answer).some(isLeft);
}

/** To ask on the computer that speaks for the family: nothing is on its way here when no other one adds to the family. */
export async function endOwnWait(answer: Roster): Promise<void> {
  const { roster, self } = answer;
  if (roster[self]?.seedDue && !isHelped(answer)) await supplied(self);
}

/** Whether another computer adds to the family, and sends this one all that it lacks. Once a phone leads, none is sure to. */
export function isHelped(answer: Roster): boolean {
  return !_sync.phoneLeads && helpers(answer).some(([id]) => !isReplaced(id, answer));
}

function helpers(answer: Roster): [id: string, device: Device][] {
  return otherComputers(answer).filter(([id]) => {
    const { role, at, deniedAt } = answer.devices[id] ?? {};
    return role !== 'archive' && asTime(deniedAt) <= asTime(at);
  });
}

/**
 * Until when the family has lost what its phones sent: no computer of its own was on for so long that the relay has let go of that.
 * 0 when one was, and once the phones themselves show nothing of it any more.
 */
export function phonesLostUntil(answer: Roster): Milliseconds {
  const { roster, devices, self } = answer;
  const others = helpers(answer);
  // A new one may stand in for one that broke as long ago.
  const newAt = asTime(roster[self]?.joinedAt);
  const lastOn = Math.max(...others.map(([id]) => asTime(devices[id]?.at)));
  const isLate = lastOn > 0 && lastOn < newAt - MONTH;
  const backAt = asTime(roster[self]?.rejoinedAt) || (isLate ? newAt : 0);
  const wasInUse = ({ joinedAt, rejoinedAt, stale }: Device) =>
    !stale && Math.max(asTime(joinedAt), asTime(rejoinedAt)) < backAt - MONTH;
  const isLost = isAuthor() && !others.some(([, device]) => wasInUse(device));
  return isLost && relayTime(answer) - backAt < MONTH ? backAt : 0;
}

/** The same of what her phones keep from the other parent: that goes to her own computers only. */
export function privateLostUntil(answer: Roster): Milliseconds {
  const { roster, devices } = answer;
  const isHers = (id: string) => devices[id]?.role !== 'coparent';
  const hers = Object.fromEntries(Object.entries(roster).filter(([id]) => isHers(id)));
  const hasPhone = Object.keys(devices).some((id) => isPhone(id) && isHers(id));
  return hasPhone ? phonesLostUntil({ ...answer, roster: hers }) : 0;
}

/**
 * The same of a computer that is owed a full copy which no other one sends. Where a phone leads, moments and photos come from the
 * phones' copy, and the rest only if a phone tells it once more.
 */
export function unsentLostUntil(answer: Roster): Milliseconds {
  const { rejoinedAt, seedDue } = answer.roster[answer.self] ?? {};
  const isUnsent = !!seedDue && !isAuthor() && !isHelped(answer);
  return isUnsent && relayTime(answer) - asTime(rejoinedAt) < MONTH ? asTime(rejoinedAt) : 0;
}

/**
 * The same of a computer that came out of a backup: what the one before it had received since then, nobody but the other parent's
 * sends once more.
 */
export function backupLostUntil(answer: Roster): Milliseconds {
  const { roster, devices, self } = answer;
  const { coParent, replaces } = _sync.relay;
  const joinedAt = asTime(roster[self]?.joinedAt);
  const hasAll = ([id, device]: [string, Device]) =>
    asTime(device.joinedAt) < joinedAt && asTime(devices[id]?.at) > joinedAt;
  const isSent = coParent ? isHelped(answer) : helpers(answer).some(hasAll);
  const isUnsent = !!replaces && !isAuthor() && !isSent;
  return isUnsent && relayTime(answer) - joinedAt < MONTH ? joinedAt : 0;
}

/** Tells the relay that a device has its copy: until then both sides promise one. */
export async function supplied(id: string): Promise<void> {
  await kinhaven.relay.deviceSeeded(id).catch(() => undefined);
}

/** What others made travels from their own computers, as far as they have any in use. */
function isOwn(op: Fields, since: number, withOthers: boolean): boolean {
  const isOthers = !op.kind && !!op._role && op._role !== myRole();
  const times = [
    ...(withOthers ? [op.addedAt, op._healthUpdatedAt] : []),
    // A health record that was changed here travels whole, whoever made it.
    ...(op.type === 'health-record' ? Object.values(mapIn(op, '_at')) : []),
  ];
  const at = isOthers ? Math.max(0, ...times.map(asTime)) : (kindOf(op)?.about(op).at ?? 0);
  // A family's first lists have no time.
  return at > since || (!since && !isOthers) || (!at && op.op === 'container');
}
