// What is remembered of a list, a note or a letter beside itself: when the others lost sight of it, when it was shared again, and
// when its words were written, where they were told only later. Whoever notes something saves the settings.

import type { Milliseconds } from '../../shared/document';
import { asTime, own, put } from '../../shared/ops-reducer/foreign';
import { state } from '../core/state';
import { isAhead } from './clocks';

type Mark = 'shut' | 'shown' | 'heard of' | 'told' | 'written';

function markOf(mark: Mark, id: string): Milliseconds {
  return asTime(own(state.config._at ?? {}, `${mark} ${id}`));
}

function note(mark: Mark, id: string, at: Milliseconds): void {
  put((state.config._at ??= {}), `${mark} ${id}`, at);
}

/** When others lost sight of a list or note that is private here and goes on; 0 for one that never was. */
export function shutAt(id: string): Milliseconds {
  return markOf('shut', id);
}

export function noteShut(id: string, at: Milliseconds): void {
  note('shut', id, Math.max(at, shutAt(id)));
}

/** When a list or note was shared again; by this computer's own clock too, where the other one is far ahead. */
export function shownAgainAt(id: string): Milliseconds[] {
  return [markOf('shown', id), markOf('heard of', id)].filter(Boolean);
}

export function noteShownAgain(id: string, at: Milliseconds): void {
  note('shown', id, at);
  note('heard of', id, isAhead(at) ? Date.now() : at);
}

/** When the words of a record were written that others told later, as of `toldAt`; 0 for what was told at once. */
export function writtenBefore(id: string, toldAt: Milliseconds): Milliseconds {
  return markOf('told', id) === toldAt ? markOf('written', id) : 0;
}

export function noteWrittenBefore(id: string, toldAt: Milliseconds, writtenAt: Milliseconds): void {
  note('told', id, toldAt);
  note('written', id, writtenAt);
}

/** The times of those marks that can be forgotten one day. */
export function passingSince(): Milliseconds[] {
  return passing().map(([, since]) => since);
}

export function forgetBefore(time: Milliseconds): void {
  const times = state.config._at ?? {};
  for (const [name, since] of passing()) {
    if (since >= time) continue;
    delete times[name];
    delete times[name.replace(/^told/, 'written').replace(/^heard of/, 'shown')];
  }
}

/** The marks of words that were told late and of a sharing that was heard of. They count while somebody may still tell it again. */
function passing(): [name: string, since: Milliseconds][] {
  return Object.entries(state.config._at ?? {}).filter(([name]) => /^(told|heard of) /.test(name));
}
