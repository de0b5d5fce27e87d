// Says that the family's copy is on its way, out or in, and when all of it has arrived. Sync, seeding and the media that
// come home write `_bgWork` and then ask for the banner by name.

import { counted, grouped } from '../../shared/counts';
import { $ } from '../core/basics';
import { call } from '../core/hooks';
import { _sync } from '../core/sync-state';
import { keepRoom } from './room';

export interface BackgroundWork {
  /** A full copy of the family goes to another computer right now. */
  seeding: boolean;
  /** Whose computer that is; blank names nobody. */
  sendTo: string;
  /** The phones' media that still wait on the relay. */
  drainRemaining: number;
  /** What the last sync pass brought. */
  pulling: number;
  /** What arrived since the banner last said that all is here. */
  received: number;
  /** The banner owes the family that one line. */
  wasActive: boolean;
}

const DONE_SHOWS = 12_000;
/** Up to this many arrivals show in the margin above the page: one change of the other parent's must not move a button away. */
const FEW = 20;

export const _bgWork: BackgroundWork = {
  seeding: false,
  sendTo: '',
  drainRemaining: 0,
  pulling: 0,
  received: 0,
  wasActive: false,
};

/** The records among them: one can come with the phones' copy, by the mailbox, and once more with its photo. */
const received = new Set<string>();

/** To call for records that have arrived, by their ids. */
export function noteReceived(ids: Iterable<string>): void {
  for (const id of ids) {
    if (!received.has(id)) _bgWork.received++;
    received.add(id);
  }
}

let _bgDoneTimer: ReturnType<typeof setTimeout> | undefined;

export function updateBgWorkBanner(): void {
  const banner = $('bgWorkBanner');
  if (!banner) return;
  if (_sync.isMissing || (_sync.isUnsaved && !_bgWork.seeding)) {
    // Nothing comes or goes, nor is all of it here. It goes on with the connection, or once the disk has room.
    hide(banner);
  } else if (_bgWorkActive()) {
    stopHiding();
    banner.classList.remove('done');
    banner.classList.toggle('slim', !_bgWork.seeding && _bgWork.received + toCome() <= FEW);
    write(banner, working());
    _bgWork.wasActive = true;
  } else if (_bgWork.wasActive && call('isEverythingHere') === false) {
    // It says so once that is true.
    hide(banner);
  } else if (_bgWork.wasActive) {
    stopHiding();
    _bgWork.wasActive = false;
    banner.classList.add('done');
    write(banner, finished());
    _bgWork.received = 0;
    received.clear();
    _bgDoneTimer = setTimeout(() => {
      _bgDoneTimer = undefined;
      hide(banner);
    }, DONE_SHOWS);
  } else if (!_bgDoneTimer) {
    hide(banner);
  }
}

function _bgWorkActive(): boolean {
  const { seeding, pulling, drainRemaining, wasActive } = _bgWork;
  // What arrived is complete with its photos only. Some never come, so they alone don't begin it.
  return seeding || pulling > 0 || drainRemaining > 0 || (wasActive && toCome() > 0);
}

/** How many photos and clips are on their way here, as far as anybody knows. */
export function toCome(): number {
  return Math.max(_bgWork.drainRemaining, call('stillToCome') ?? 0);
}

function working(): string {
  const { seeding, sendTo, received: count } = _bgWork;
  if (seeding)
    return `📤 Sending your full family copy${sendTo && ` to ${sendTo}`} — photos included, so this takes a few minutes. Leave Kinhaven open.`;
  const soFar = count > 0 ? ` (${counted(count, 'item')} so far)` : '';
  const left = toCome() > 0 ? ` · ${grouped(toCome())} still to come` : '';
  return `⏳ Catching up — your family's copy is arriving${soFar}${left}. Photos come home a few at a time so they arrive safely. Leave Kinhaven open.`;
}

function finished(): string {
  const { received: count } = _bgWork;
  const all = count > 0 ? ` (${counted(count, 'item')} received)` : '';
  return _sync.mayLack
    ? `✓ All that was waiting for this computer has arrived${all}.`
    : `✓ Up to date — everything your family has sent is now on this computer${all}.`;
}

function write(banner: HTMLElement, words: string): void {
  // A screen reader says it again whenever it is written, so only when it says something new.
  if (banner.textContent !== words) banner.textContent = words;
  banner.hidden = false;
}

function hide(banner: HTMLElement): void {
  if (!banner.hidden) keepRoom();
  banner.hidden = true;
  banner.classList.remove('done');
}

function stopHiding(): void {
  clearTimeout(_bgDoneTimer);
  _bgDoneTimer = undefined;
}
