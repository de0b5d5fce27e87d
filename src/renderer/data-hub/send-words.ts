// The words for an import on its way to the family: sizes, what stays here and why, why it stopped.

import type { HeldCounts, ImportRunState, VideoLimits } from '../../shared/bridge/import-cloud';
import { grouped } from '../../shared/counts';
import { pluralOf } from './words';

/** Storage is sold in thousands, and even nothing takes a little of it. */
export function _icGB(bytes: number): string {
  if (bytes >= 1e9) return `${(bytes / 1e9).toFixed(bytes >= 1e11 ? 0 : 1).replace(/\.0$/, '')} GB`;
  if (bytes >= 1e6) return `${Math.round(bytes / 1e6)} MB`;
  return `${Math.max(1, Math.round(bytes / 1e3))} KB`;
}

/** "2 videos" */
export function some(count: number, noun: string): string {
  return `${grouped(count)} ${pluralOf(count, noun)}`;
}

/** One line of what stays on this computer. */
export function _icHeldWords(reason: string, count: number, { max }: VideoLimits): string {
  const items = some(count, 'item');
  const videos = some(count, 'video');
  const isOne = count === 1;
  switch (reason) {
    case 'too-big':
      return `${videos} over ${megabytes(max)} — too big for a phone to play, so ${isOne ? 'it stays' : 'they stay'} here`;
    case 'no-poster':
      return `${videos} we couldn’t make a preview picture for (a video with none shows as a black square on a phone)`;
    case 'video-not-yet':
      return `${videos} from before videos could be sent — send again to include ${isOne ? 'it' : 'them'}`;
  }
  if (reason === 'refused-401') return `${items} that your family hasn’t got yet`;
  if (reason.startsWith('refused-')) return `${items} your family’s server refused`;
  return `${items} ${HELD.get(reason) ?? 'held here'}`;
}

const HELD = new Map([
  ['over-cap', 'that didn’t fit in your family’s storage'],
  ['admin-only-folder', 'going into an admin-only folder, which this computer can’t send privately'],
  [
    'existing-folder',
    'going into a folder your phones already have — this computer sends into it only once your phone shows that folder to both parents',
  ],
  [
    'folder-not-on-phones',
    'going into a folder your phones don’t have, which this computer keeps admin-only',
  ],
  ['moved-on-mac', 'moved to another folder on this computer'],
  ['deleted-on-mac', 'deleted on this computer'],
  ['already-sent', 'already sent with an earlier import'],
  ['not-on-mac-timeline', 'no longer on this computer’s timeline'],
  ['private', 'marked private on this computer'],
  ['file-missing', 'whose file is missing from this computer'],
  ['too-large', 'too large to tell your phones about'],
  ['earlier-import-unmapped', 'from an earlier import this computer can’t match up'],
]);

/** What stays here, then which videos go and are slow to open. */
export function _icHeldLines(held: HeldCounts, bigVideos: number, limits: VideoLimits): string[] {
  const lines = Object.entries(held).flatMap(([reason, count = 0]) =>
    count > 0 ? _icHeldWords(reason, count, limits) : [],
  );
  if (bigVideos > 0)
    lines.push(
      `${some(bigVideos, 'big video')} (over ${megabytes(limits.warn)}) — sent, but they take a while to open on a phone`,
    );
  return lines;
}

/** Why a run stopped, or couldn't go at all; blank when there is nothing to say. */
export function _icStopWords(reason: string | null): string {
  return STOPS.get(reason ?? '') ?? '';
}

const STOPS = new Map([
  ['over-cap', 'It didn’t all fit in your family’s storage.'],
  ['admin-only-folder', 'Its folder is admin-only.'],
  ['existing-folder', 'Its folder is already on your phones.'],
  ['folder-not-on-phones', 'Its folder isn’t on your phones.'],
  [
    'refused-401',
    'This computer has lost access to your family. Everything is safe here: reconnect it, then try the held ones again.',
  ],
  ['folder-coming', 'It goes by itself as soon as your phones show its folder.'],
  ['interrupted', 'The connection dropped — it carries on by itself when this computer is back online.'],
  [
    'plan-unreachable',
    'Your family’s server couldn’t be reached — it carries on by itself when this computer is back online.',
  ],
]);

/** Why a press on Send led nowhere; the host gives some reasons as codes. */
export function whyNotSent(error: string): string {
  if (error === 'plan 401')
    return 'this computer has lost access to your family. Once you reconnect it, it carries on by itself.';
  if (/^plan \d+$/.test(error))
    return 'your family’s server couldn’t take it just now. It carries on by itself in a while.';
  if (error === 'mac-timeline-unreadable')
    return 'this computer couldn’t read its own timeline. Close Kinhaven, open it again, then try once more.';
  return error;
}

export const STATE_WORDS: Record<Exclude<ImportRunState, 'new'>, string> = {
  done: '✅ Sent to your family',
  running: '☁️ Sending to your family…',
  paused: '⏸ Paused',
  held: '✋ Held on this computer',
  interrupted: '☁️ Waiting to carry on',
};

function megabytes(bytes: number): string {
  return `${Math.round(bytes / 2 ** 20)} MB`;
}
