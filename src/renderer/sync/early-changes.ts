// Changes that overtook their moment, because its delivery broke off and comes again. They wait here for it, on disk like
// everything that the relay no longer keeps.

import type { SyncOp } from '../../shared/document';
import { asId, type Fields } from '../../shared/ops-reducer/foreign';
import { state } from '../core/state';
import { toSave } from './unsaved';

declare module '../../shared/document/config' {
  interface Config {
    _earlyChanges?: object[];
  }
}

/** What changes a moment that must be here first. A filing and a deletion are remembered without it. */
const WAITS: { readonly [Kind in NonNullable<SyncOp['kind']>]: boolean } = {
  'event-cap': true,
  'event-nl': true,
  'photo-edit': true,
  'event-folder': false,
  'event-del': false,
  'media-req': false,
  'thumb-req': false,
  'health-op': false,
  'health-share-op': false,
  'list-op': false,
  'names-op': false,
  'family-op': false,
  'people-op': false,
  'people-nl-op': false,
  'folder-op': false,
  'folder-vis-op': false,
  'folder-reach-op': false,
  'holiday-region-op': false,
  'email-triage-op': false,
  'file-email-op': false,
  'newsletter-op': false,
  calendar: false,
};
/** The moment of some will never come. */
const MOST = 200;

/** Answers whether the change has to wait. */
export function waitsForMoment(op: Fields): boolean {
  const id = asId(op.eventId);
  if (!id || !waits(op.kind) || state.events.some((moment) => moment.id === id)) return false;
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

function waits(kind: unknown): boolean {
  return typeof kind === 'string' && Object.hasOwn(WAITS, kind) && WAITS[kind as keyof typeof WAITS];
}
