// Whether all that the family sent is on this computer. A record can be here long before its photo: that comes from the relay,
// which may still be waiting for the phone.

import type { LettersItem, Moment } from '../../../shared/document';
import { _photoFlag, _photoSrc } from '../../core/outbox';
import { state } from '../../core/state';
import { _clipWaiting } from '../../moments/waiting-clip';

/** What the relay was asked for since the page began, by the id of its record: it has nothing more of these for this computer. */
let asked: ReadonlySet<string> = new Set();
/** Whether the relay was asked for everything once since the page began. */
export let hasAskedForAll = false;
/** Something that the relay has didn't come through. */
let hasFailed = false;

/** The records whose photo or clip isn't here. */
export function awaited(): string[] {
  const letters = Object.values(state.lettersCards?.items ?? {});
  return [...state.events.filter(isAwaited), ...letters.filter(lacksPhoto)].map(({ id }) => id);
}

/** To call after a pass that left nothing for the next one; `ids`: what was awaited when it began. */
export function noteAsked(ids: readonly string[], failed: number): void {
  asked = new Set(ids);
  hasAskedForAll = true;
  hasFailed = failed > 0;
}

/** How many photos and clips are on their way here, as far as anybody knows. */
export function stillToCome(): number {
  return awaited().filter((id) => !asked.has(id)).length;
}

export function isEverythingHere(): boolean {
  return !hasFailed && stillToCome() === 0;
}

export function isAwaited(moment: Moment): boolean {
  return _clipWaiting(moment) || (!moment.video && lacksPhoto(moment));
}

function lacksPhoto({ photo, _photoRef }: Pick<Moment | LettersItem, 'photo' | '_photoRef'>): boolean {
  return !_photoSrc(photo) && (_photoFlag(photo) || !!_photoRef);
}
