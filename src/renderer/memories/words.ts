// The words for a run of memories: counts and sizes, why it stopped, what was held and why, why a part needs a click.

import type { DiskShortage, SnapSummary } from '../../shared/bridge/snap-run';
import { counted } from '../../shared/counts';
import { html, type Html } from '../core/markup';
import { HOST } from '../core/state';
import { _sync } from '../core/sync-state';

/** "1 memory", "1,234 memories", "2 parts" */
export const _snapN = counted;

export function memories(count: number): string {
  return _snapN(count, 'memory', 'memories');
}

/** In thousands, as storage is sold. */
export function _snapGB(bytes = 0): string {
  if (bytes >= 1e9) return `${(bytes / 1e9).toFixed(1).replace(/\.0$/, '')} GB`;
  if (bytes >= 1e6) return `${Math.round(bytes / 1e6)} MB`;
  return `${Math.round(Math.max(0, bytes) / 1e3)} KB`;
}

/** Memories that the export's list names and that no phone has; none before the list was read. */
export function notCome({ dates, missing, counts }: SnapSummary): number {
  return dates ? (missing?.count ?? 0) + counts.queued + counts.media : 0;
}

export const SNAP_AWAKE = (): string => `Keep your ${HOST} plugged in with the lid open`;

/** `act`: only the parent can help. `say`: how it stands. */
export type Stop = { act: Html | string; say?: undefined } | { say: string; act?: undefined };

export function _snapStop(run: SnapSummary): Stop | null {
  const { state, reason, autoPaused, disk } = run;
  if (state === 'paused') {
    if (autoPaused === 'on-battery') return { act: `🔌 Plug your ${HOST} in — it carries on by itself.` };
    if (autoPaused === 'sleep')
      return { say: `Paused while your ${HOST} slept — it carries on when it wakes.` };
    if (reason === 'no-disk-space') return { act: lacksSpace(disk) };
    return { say: 'Paused. Press Continue when you’re ready.' };
  }
  if (state === 'held') {
    if (reason === 'over-cap')
      return {
        act: 'Your family’s cloud storage is full. Press Continue here once your family has room again.',
      };
    if (reason === 'admin-only-folder')
      return {
        say: 'Stopped — only the family admin’s own computer can send into the Snapchat folder.',
      };
    if (reason?.startsWith('refused-'))
      return { act: 'Your family’s server said no. Press Continue to try again.' };
    return { act: 'It stopped. Press Continue to try again.' };
  }
  const lost = lostFiles(run);
  if (lost) return { act: lost };
  if (state === 'interrupted') {
    if (reason?.startsWith('plan-'))
      return {
        act: 'Your family’s server couldn’t be reached. Check the internet, then press Continue.',
      };
    return { act: 'It stopped before it finished. Press Continue — nothing is sent twice.' };
  }
  return null;
}

/** "Continue" alone would change nothing while the files of a parent's own download are away. */
export function lostFiles({ source, state, parts }: SnapSummary): string | null {
  if (source !== 'files') return null;
  if (state === 'needs-click')
    return 'A file you picked holds only an expired link now. Put the one Snapchat gave you back, then press Continue.';
  const isAway = parts.some(({ kind, reason }) => kind !== 'missing' && reason === 'not-found');
  return state === 'interrupted' && isAway
    ? 'The files you picked aren’t where they were. Connect their drive or put them back, then press Continue.'
    : null;
}

function lacksSpace(disk: DiskShortage | null): Html {
  return html`Free up space on this ${HOST} —
    <b>${_snapGB(disk?.free)} free, ${_snapGB(disk?.need)} needed</b>. Then press Continue.`;
}

/**
 * Whether "Continue" can bring any of what was held. Preview pictures of videos are made on a Mac only, and a computer that
 * joined by an invite never becomes the admin's.
 */
export function canGoAgain({ retryable, held }: SnapSummary): boolean {
  const videos = HOST === 'Mac' ? 0 : (held['no-poster'] ?? 0);
  const admins = _sync.relay.coParent ? (held['admin-only-folder'] ?? 0) : 0;
  return retryable > videos + admins;
}

/** One line for all that was held for one reason. */
export function _snapHeldWords(reason: string, count: number): string {
  const isOne = count === 1;
  switch (reason) {
    case 'too-big':
      return `${memories(count)} too big for a phone to play, so ${isOne ? 'it wasn’t' : 'they weren’t'} sent`;
    case 'no-poster':
      return `${memories(count)} not sent — ${isOne ? 'a video' : 'videos'} we couldn’t make a preview picture for${
        HOST === 'Mac' ? '' : '; that takes a Mac'
      }`;
  }
  if (reason.startsWith('refused-')) return `${memories(count)} your family’s server refused`;
  return `${memories(count)} ${HELD.get(reason) ?? 'held back'}`;
}

const HELD = new Map([
  ['over-cap', 'didn’t fit in your family’s storage — press Continue once there’s room again'],
  ['admin-only-folder', 'not sent — only the family admin’s computer can send into the Snapchat folder'],
  ['not-media', 'not really a photo or video inside'],
  ['unreadable-entry', 'couldn’t be read out of Snapchat’s file'],
  ['part-unreadable', 'in a file that couldn’t be read — click its Download again'],
  ['source-missing', 'whose file had gone from the folder you picked'],
  ['source-changed', 'whose file changed after we looked at it'],
]);

/** "Part 5’s …" */
export function _snapNeedWords(reason: string | null): string {
  return NEEDS.get(reason ?? '') ?? 'link didn’t work';
}

const STOPPED = 'download stopped when Kinhaven closed';
const UNREAD = 'file couldn’t be read';

const NEEDS = new Map([
  ['not-yet', 'turn has come'],
  ['expired-link', 'link expired'],
  ['dropped', 'download was cut off'],
  ['stalled', 'download stalled'],
  ['restarted', STOPPED],
  ['link-lost', STOPPED],
  ['window-closed', 'download needs the Snapchat window open'],
  ['not-zip', UNREAD],
  ['unreadable', UNREAD],
]);
