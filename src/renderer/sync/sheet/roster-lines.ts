// What the sync sheet says of the family's other devices, and of this one after a long time away.

import type { Roster } from '../../../shared/bridge/relay-mailbox';
import { asTime } from '../../../shared/ops-reducer/foreign';
import { $, toast } from '../../core/basics';
import { fmtWhen } from '../../core/dates';
import { call } from '../../core/hooks';
import { _sync } from '../../core/sync-state';
import { isAuthor } from '../../sharing/author';
import { isPhone, isReplaced, otherComputers } from '../../sharing/other-computers';
import { keepsArchive } from '../../sharing/stays-here';
import { FROM_PHONE } from '../media/unnamed';
import {
  backupLostUntil,
  isHelped,
  phonesLostUntil,
  privateLostUntil,
  unsentLostUntil,
} from '../returned/tell-returned';
import { notInStep } from '../status';

const DAY = 86_400_000;
const RESYNC_AWAY_MS = 7 * DAY;
const CATCHING_UP =
  '⏳ Catching up — a full family copy arrives automatically when the other computer is next open.';
const LOST =
  '💤 For a while nothing from your phone arrived here, and what it sends is kept for a month only.';
const PHONES_LOST = `${LOST} Photos of that time come into the folder “${FROM_PHONE}”. Captions, notes, dates and lists may be missing here, and what you have deleted may be back: your phone still shows the latest.`;
const PRIVATE_LOST = `${LOST} What is private may be missing here: your phone still shows the latest.`;
const UNSENT = `${LOST} Some of what it sent then may be missing here: your phone still shows it.`;
const SINCE_BACKUP =
  '💤 This computer came out of a backup. Dates, lists, notes, letters, contacts and health records from after it may be missing here: your phone still shows them.';

/** What the relay saw of a device, in milliseconds. */
interface Seen {
  at?: unknown;
  lastPush?: unknown;
  deniedAt?: unknown;
  role?: unknown;
}

/** A sync pass brings the roster that it has read; the sheet, when it opens, has none. Never rejects. */
export async function updatePhoneSeen(known?: Roster): Promise<void> {
  try {
    await tellOfDevices(known);
  } catch (error) {
    console.warn('The relay’s list of devices:', error);
    say('syncPhone', '');
  }
}

async function tellOfDevices(known: Roster | undefined): Promise<void> {
  const roster = known ?? (await readRoster());
  if (!roster) return say('syncPhone', '');
  if (!known) await call('_refreshCpSeat')?.catch(() => undefined);
  updateMachineSeen(roster);
  const [phone] = Object.entries(roster.devices)
    .filter(([id]) => isPhone(id) && id !== roster.self)
    .map(([, seen]) => ({ at: asTime(seen.at), sentAt: asTime(seen.lastPush) }))
    .toSorted((a, b) => b.at - a.at);
  if (!phone) return say('syncPhone', '');
  const isLate = phone.sentAt > 0 && Date.now() - phone.sentAt > DAY;
  say(
    'syncPhone',
    [
      `📱 Phone: ${phone.sentAt ? `last sent ${fmtWhen(phone.sentAt)}` : 'nothing sent yet'}`,
      phone.at ? ` · last active ${fmtWhen(phone.at)}` : '',
      isLate ? ' — open Kinhaven on the phone to send anything waiting' : '',
    ].join(''),
    isLate,
  );
}

/** Of a computer in no account there is nothing to say. */
export function clearSeen(): void {
  for (const line of ['syncPhone', 'syncMachine']) say(line, '');
  $('syncResync')!.hidden = true;
}

export function updateMachineSeen(roster: Roster): void {
  const others = otherComputers(roster)
    .filter(([id]) => !isReplaced(id, roster))
    .flatMap(([id, member]) => worryAbout(roster.devices[id] ?? {}, member) || []);
  const lost = phonesLostUntil(roster) ? PHONES_LOST : privateLostUntil(roster) ? PRIVATE_LOST : [];
  const unsent = unsentLostUntil(roster) ? UNSENT : backupLostUntil(roster) ? SINCE_BACKUP : [];
  const worries = [lost, unsent, others].flat();
  const { lastPull } = _sync.relay;
  const healthy = lastPull && !notInStep('relay') ? `🟢 Healthy — last synced ${fmtWhen(lastPull)}` : '';
  say('syncMachine', worries.join('  ·  ') || healthy, worries.length > 0);
  updateResyncRow(roster);
}

export function updateResyncRow(answer: Roster): void {
  const row = $('syncResync');
  if (!row) return;
  const own = answer.roster[answer.self];
  const lastPull = Date.parse(_sync.relay.lastPull ?? '') || 0;
  const away = lastPull ? Date.now() - lastPull : 0;
  // One that was off for so long may have broken. The other parent's computers wait for hers all the same.
  const mayCome = !isAuthor() || otherComputers(answer).some(([, { stale }]) => !stale);
  if (own?.seedDue && mayCome && isHelped(answer)) return catchingUp();
  row.hidden = !own?.stale && away <= RESYNC_AWAY_MS;
  if (row.hidden) return;
  const time = lastPull ? ` ${Math.floor(away / DAY)} days` : ' a while';
  say(
    'syncResyncText',
    `💤 This computer has been away${time} — re-sync to catch up on everything it missed.`,
  );
  $('syncResyncButton')!.hidden = false;
}

export async function resyncNowDesk(): Promise<void> {
  const button = $<HTMLButtonElement>('syncResyncButton');
  if (button) button.disabled = true;
  try {
    const answer = await kinhaven.relay.seedRequest();
    if (answer.ok) {
      toast(
        answer.pending
          ? 'Already catching up — the full copy is on its way ✓'
          : '✓ Re-sync requested — the full copy arrives when the other computer is next open',
      );
      catchingUp();
    } else {
      toast(answer.error || 'Couldn’t request a re-sync just now — it will happen automatically anyway');
    }
  } catch (error) {
    toast(`Re-sync request failed: ${(error as Error).message}`);
  }
  if (button) button.disabled = false;
  // Whatever the relay still holds comes at once.
  await call('syncNow', true);
}

function worryAbout(seen: Seen, { joinedAt, rejoinedAt, stale, seedDue }: Roster['roster'][string]): string {
  const lastGood = Math.max(...[seen.at, seen.lastPush, rejoinedAt, joinedAt].map(asTime));
  const days = lastGood ? Math.floor((Date.now() - lastGood) / DAY) : 0;
  if (asTime(seen.deniedAt) > asTime(seen.at)) {
    const seat = call('_cpSeatDesk');
    const wasRemoved = seen.role === 'coparent' && !!seat && !seat.joined && !seat.hasSecret;
    if (wasRemoved) return '';
    if (Date.now() - lastGood >= 2 * DAY)
      return `🔒 The other family computer lost access${days ? ` ~${days} days ago` : ''} — to reconnect it: Settings → 👪 Co-parent → Remove access, then send a fresh invite, then “Send full copy”. (The co-parent place has to be free before a new invite can be made.)`;
  }
  if (stale)
    return `🖥 The other family computer hasn’t synced in ${days ? `${days}+ days` : 'a while'} — just open Kinhaven there and it catches itself up automatically (no re-invite needed). If it broke and has been replaced, it needn’t be opened any more.`;
  // An archive sends no copy. Where a phone leads, another one sends at once what it has, and nobody says when that is all.
  if (seedDue && !keepsArchive() && !_sync.phoneLeads)
    return '👋 The other family computer is back after time away — leave this app open a while so the fresh full copy can send.';
  return '';
}

function catchingUp(): void {
  $('syncResync')!.hidden = false;
  $('syncResyncButton')!.hidden = true;
  say('syncResyncText', CATCHING_UP);
}

async function readRoster(): Promise<Roster | null> {
  const answer = await kinhaven.relay.devices().catch(() => null);
  return answer?.ok ? answer : null;
}

function say(id: string, text: string, isWorry = id === 'syncResyncText'): void {
  const line = $(id);
  if (!line) return;
  line.textContent = text;
  line.classList.toggle('warn', isWorry);
}
