// The rules by which every device of a family folds what the others send into its copy of the family document. The
// phones run the same rules: whoever changes one changes the family's sync protocol.

import type { Effect, FamilyDocument, FileEmailOp } from '../document';
import { calendarOp } from './calendar';
import { folderOp, folderReachOp, folderVisibilityOp } from './folders';
import { momentFolderOp } from './filing';
import { startFold, type Fold, type ReducerContext } from './fold';
import { asId, isRecord, type Fields } from './foreign';
import { applyHealthOp, healthOp, healthShareOp } from './health';
import { applyListOp, listOp } from './lists';
import { addedAt, addMoment, captionOp, deleteMoment, isMedia, momentNewsletterOp } from './moments';
import { holidayRegionOp, namesOp } from './names';
import { newsletterOp } from './newsletters';
import { familyOp, peopleNewsletterOp, peopleOp } from './people';
import { photoEditOp } from './photo-edit';
import { emailTriageOp, pruneEmailTriage, TRIAGE_MAX, TRIAGE_MAX_AGE, triageTs } from './triage';
import { folderIsAdminOnly } from './visibility';

export type { ReducerContext } from './fold';

/** `changed`: the family's document isn't what it was. The caller carries the effects out in their order. */
export interface Folded {
  changed: boolean;
  effects: Effect[];
}

/** `id` is that of the record which the op is about. */
type Rule = (state: Fields, op: Fields, fold: Fold, id: string) => boolean;

/** An op that doesn't name its subject isn't of its kind. */
const rules = new Map<unknown, { subject?: (op: Fields) => unknown; rule: Rule }>([
  ['calendar', { rule: calendarOp }],
  ['list-op', { rule: listOp }],
  ['health-op', { rule: healthOp }],
  ['names-op', { rule: namesOp }],
  ['newsletter-op', { rule: newsletterOp }],
  ['health-share-op', { subject: (op) => op.kidKey, rule: healthShareOp }],
  ['email-triage-op', { subject: (op) => op.relayId, rule: emailTriageOp }],
  ['family-op', { subject: (op) => isRecord(op.child) && op.child.id, rule: familyOp }],
  ['people-op', { subject: (op) => isRecord(op.person) && op.person.id, rule: peopleOp }],
  ['people-nl-op', { subject: (op) => op.email, rule: peopleNewsletterOp }],
  ['folder-op', { subject: (op) => isRecord(op.folder) && op.folder.id, rule: folderOp }],
  ['folder-vis-op', { subject: (op) => op.folderId, rule: folderVisibilityOp }],
  ['folder-reach-op', { subject: (op) => op.folderId, rule: folderReachOp }],
  ['event-del', { subject: (op) => op.eventId || op.targetId, rule: deleteMoment }],
  ['event-cap', { subject: (op) => op.eventId, rule: captionOp }],
  ['event-nl', { subject: (op) => op.eventId, rule: momentNewsletterOp }],
  ['event-folder', { subject: (op) => op.eventId, rule: momentFolderOp }],
  ['photo-edit', { subject: (op) => op.eventId, rule: photoEditOp }],
  ['media-req', { subject: (op) => op.eventId, rule: requestMedia }],
  ['file-email-op', { subject: (op) => op.relayId, rule: fileEmail }],
]);

/**
 * Folds one op into the document, in place. No op makes it fail, however malformed. Ops are applied one at a time in
 * the order of their arrival, each with its effects carried out before the next.
 */
export function applyOp(state: Partial<FamilyDocument>, op: unknown, context: ReducerContext = {}): Folded {
  const effects: Effect[] = [];
  if (!isRecord(op)) return { changed: false, effects };
  const changed = apply(state as Fields, op, startFold(context, effects));
  return { changed, effects };
}

function apply(state: Fields, op: Fields, fold: Fold): boolean {
  const known = rules.get(op.kind);
  if (known && !known.subject) return known.rule(state, op, fold, asId(op.id));
  const subject = known?.subject?.(op);
  if (known && subject) {
    const id = asId(subject);
    return id !== '' && known.rule(state, op, fold, id);
  }
  if (op.kind === 'holiday-region-op' && typeof op.region === 'string')
    return holidayRegionOp(state, op, fold);
  if (op.kind === 'thumb-req' && Array.isArray(op.ids)) return requestThumbnails(op.ids, fold);

  const id = asId(op.id);
  if (id) return addMoment(state, op, fold, id);
  fold.effect({ unknown: asId(op.kind) || '(no-kind)' });
  return false;
}

function requestMedia(_state: Fields, _op: Fields, fold: Fold, eventId: string): boolean {
  fold.effect({ mediaReq: eventId });
  return false;
}

function requestThumbnails(ids: unknown[], fold: Fold): boolean {
  fold.effect({ thumbReq: ids.map(asId).filter(Boolean) });
  return false;
}

function fileEmail(_state: Fields, op: Fields, fold: Fold): boolean {
  fold.effect({ fileEmail: op as unknown as FileEmailOp });
  return false;
}

/** The module as the page and the phones know it. */
export const KinhavenOps = {
  applyOp,
  applyListOp,
  applyHealthOp,
  isMedia,
  addedAt,
  folderIsAdminOnly,
  pruneEmailTriage,
  triageTs,
  TRIAGE_MAX,
  TRIAGE_MAX_AGE,
};
