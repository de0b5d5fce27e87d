// What this computer has seen deleted. Absence proves nothing: a record can be missing here because a file was damaged or a
// backup put back, or because this computer never had it. Only what stands here may be taken away elsewhere for being gone.

import { asId, asText, isRecord, type Fields } from '../../shared/ops-reducer/foreign';
import { enter } from '../../shared/ops-reducer/times';
import { state } from '../core/state';

declare module '../../shared/document/config' {
  interface Config {
    /** By the records' ids. The lasting marks of folders, people and moments are the family's own. */
    _gone?: Times;
  }
}

/** Longer than a computer is off on a holiday, and than phones remember their changes. */
const KEPT = 31 * 86_400_000;

/** The caller saves the settings. */
export function noteGone(id: string, at = Date.now()): void {
  if (id) enter((state.config._gone ??= {}), id, at, { now: Date.now(), cap: Infinity, keepFor: KEPT });
}

/** The id of what a change deletes for good; blank for any other. Calendar entries have marks of their own. */
export function deletedBy(op: Fields): string {
  const { kind, child, person, folder, newsletter } = op;
  if (kind === 'event-del') return asId(op.eventId) || asId(op.targetId);
  if (kind === 'health-op') return op.op === 'delete' || op._deleted ? asId(op.id) : '';
  if (kind === 'newsletter-op') return op.op === 'delete' && isRecord(newsletter) ? asId(newsletter.id) : '';
  if (kind === 'list-op')
    return asText(op.op).startsWith('del')
      ? asId(op.itemId) || asId(op.containerId) || asId(op.folderId)
      : '';
  const record = [child, person, folder].find(isRecord);
  return record?._deleted ? asId(record.id) : '';
}

/** Everything that was deleted here or by a change that arrived. A record that is here again counts as here. */
export function goneIds(): Set<string> {
  const { _gone, deletedMoments, deletedFolders, deletedPeople } = state.config;
  const marks = [_gone, deletedMoments, deletedFolders, deletedPeople].flatMap((map) =>
    Object.keys(map ?? {}),
  );
  const own = state.listOps.map((op) => deletedBy(op as unknown as Fields));
  return new Set([...marks, ...own, ...state.calendar.deleted.map(({ id }) => id)]);
}

/** The outbox forgets its oldest changes long before a month is over. Answers whether the settings have to be saved. */
export function noteOwnDeletions(): boolean {
  const known = state.config._gone ?? {};
  const fresh = state.listOps.filter((op) => {
    const id = deletedBy(op as unknown as Fields);
    return id && !Object.hasOwn(known, id) && Date.now() - op.ts < KEPT;
  });
  for (const op of fresh) noteGone(deletedBy(op as unknown as Fields), op.ts);
  return fresh.length > 0;
}
