// The changes by which others hear what happened to a moment. Each tells it as it is now.

import type { DocumentOp, Milliseconds, Moment, Times } from '../../shared/document';
import { asId, type Fields } from '../../shared/ops-reducer/foreign';
import { emitSyncOp } from '../core/outbox';
import { bringsDay, heldMoment } from './about';
import { timesOf } from './latest';

type Told = Extract<DocumentOp, { kind: 'event-cap' | 'event-nl' | 'event-folder' | 'photo-edit' }>;
/** By its kind. The day on which a picture was taken travels as a change of the picture. */
export type MomentChange = Told['kind'] | 'taken';

const CHANGES: { readonly [K in MomentChange]: (moment: Moment) => Told } = {
  'event-cap': ({ id, text = '' }) => ({ kind: 'event-cap', eventId: id, text }),
  'event-nl': ({ id, newsletterExclude, newsletterPublished }) => ({
    kind: 'event-nl',
    eventId: id,
    exclude: !!newsletterExclude,
    ...(newsletterPublished && { published: true }),
  }),
  'event-folder': ({ id, folderId = null, type, kidId = null, from, occasion, subject }) => ({
    kind: 'event-folder',
    eventId: id,
    folderId,
    meta: {
      ...(type && { type }),
      kidId,
      ...(from && { from }),
      ...(occasion && { occasion }),
      ...(subject && { subject }),
    },
  }),
  'photo-edit': ({ id, photo, photoEdited, photoEditedAt }) => ({
    kind: 'photo-edit',
    eventId: id,
    photo: photo!,
    editedAt: photoEditedAt!,
    ...(!photoEdited && { revert: true }),
  }),
  taken: ({ id, ts }) => ({ kind: 'photo-edit', eventId: id, takenAt: Date.parse(ts!) }),
};

/** Which field of a moment says that it was changed, by the change that tells of it. */
const CHANGED: { readonly [K in MomentChange]: readonly string[] } = {
  'event-cap': ['text'],
  'event-nl': ['newsletterExclude', 'newsletterPublished'],
  'event-folder': ['folderId', 'type', 'kidId', 'from', 'occasion', 'subject'],
  'photo-edit': [],
  taken: ['takenAt'],
};

/** Which moment a change is about, if that is here, and what it changes of it. Without a moment for any other change. */
export function changeIn(op: Fields): { moment: Moment | undefined; kind: MomentChange } {
  const kind = bringsDay(op) ? 'taken' : asId(op.kind);
  const isOfMoment = Object.hasOwn(CHANGES, kind);
  return { moment: isOfMoment ? heldMoment(asId(op.eventId)) : undefined, kind: kind as MomentChange };
}

/** To tell of a change that is made now. `changed`: the one part that was, where it tells of more. */
export function changeOf(moment: Moment, kind: MomentChange, changed: string): Told {
  if (!changed) return CHANGES[kind](moment);
  const op = asKnown(moment, kind);
  return { ...op, _at: writtenTimes(op, moment, changed) };
}

/** What was ever changed about a moment. */
export function everChanged({ photoEditedAt, _at: times = {} }: Moment): MomentChange[] {
  return (Object.keys(CHANGES) as MomentChange[]).filter((kind) =>
    kind === 'photo-edit' ? photoEditedAt : CHANGED[kind].some((field) => times[field]),
  );
}

/** All of that, as it is now. */
export function asItIsNow(moment: Moment): Told[] {
  return everChanged(moment).map((kind) => asKnown(moment, kind));
}

/** Tells of a change some time after it was made: what was written elsewhere since is later. */
export function tellLater(moment: Moment, kind: MomentChange, again = 0): void {
  const { ts, ...op } = asWritten(moment, kind);
  emitSyncOp({ ...op, ...(again && { again }) }, ts);
}

/** A change with the time at which it was made. */
export function asWritten(moment: Moment, kind: MomentChange): Told & { ts: Milliseconds } {
  const op = asKnown(moment, kind);
  op._at = writtenTimes(op, moment);
  // Everybody has the picture that nobody edited here.
  if (op.kind === 'photo-edit' && !moment.photoEditedAt) delete op.photo;
  const ts = Math.max(...Object.values(op._at), (kind === 'photo-edit' && moment.photoEditedAt) || 1);
  return { ...op, ts };
}

/**
 * Whose a moment is may not have been heard of here yet. Phones ask for no times, and would take it for the latest word that it is
 * nobody's.
 */
function asKnown(moment: Moment, kind: MomentChange): Told {
  const op = CHANGES[kind](moment);
  if (op.kind === 'event-folder' && !moment.kidId && !moment._at?.['kidId']) delete op.meta!.kidId;
  return op;
}

/** When each part of a change was written, but for what is changed with it. What was never changed is as old as the moment. */
function writtenTimes(op: Told, { addedAt }: Moment, changed = ''): Times {
  const times = Object.entries(timesOf(op as object as Fields)).filter(([place]) => place !== changed);
  return Object.fromEntries(times.map(([place, at]) => [place, at || addedAt || 1]));
}
