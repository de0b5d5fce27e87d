// Changes that overtook their moment, because its delivery broke off and comes again. They wait here for it, on disk like
// everything that the relay no longer keeps.

import { asId, type Fields } from '../../shared/ops-reducer/foreign';
import { state } from '../core/state';
import { toSave } from './unsaved';

declare module '../../shared/document/config' {
  interface Config {
    _earlyChanges?: object[];
  }
}

const KINDS: readonly unknown[] = ['event-cap', 'event-nl', 'photo-edit'];
/** The moment of some will never come. */
const MOST = 200;

/** Answers whether the change has to wait. */
export function waitsForMoment(op: Fields): boolean {
  const id = asId(op.eventId);
  if (!id || !KINDS.includes(op.kind) || state.events.some((moment) => moment.id === id)) return false;
  if (Object.hasOwn(state.config.deletedMoments ?? {}, id)) return false;
  const waiting = (state.config._earlyChanges ?? []) as Fields[];
  if (!waiting.some((each) => each.id === op.id && each.ts === op.ts)) {
    state.config._earlyChanges = [...waiting, op].slice(-MOST);
    toSave('config');
  }
  return true;
}

/** What waited for this moment, in the order of its arrival. */
export function changesOf(momentId: string): Fields[] {
  const waiting = (state.config._earlyChanges ?? []) as Fields[];
  const found = waiting.filter(({ eventId }) => asId(eventId) === momentId);
  if (!found.length) return found;
  state.config._earlyChanges = waiting.filter((op) => !found.includes(op));
  toSave('config');
  return found;
}
