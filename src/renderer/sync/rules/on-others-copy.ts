// On a computer that keeps the archive a change is judged and folded as it is on the others, which haven't heard of what was
// changed here.

import type { ListChange, Milliseconds } from '../../../shared/document';
import { find } from '../../../shared/ops-reducer/by-id';
import { asId, asText, asTime, mapIn, type Fields } from '../../../shared/ops-reducer/foreign';
import { containersIn, sharedLists } from '../../../shared/ops-reducer/shared-records';
import { mirrorCalEvent } from '../../calendar/store';
import { letGo } from '../../core/records/loose-files';
import { emitListOp, emitSyncOp } from '../../core/outbox';
import { saveConfig, state } from '../../core/state';
import { toSave } from '../../core/records/to-save';
import { todoWith } from '../../lists/todo-entry';
import { heldMoment } from '../../sharing/about';
import { heldInList } from '../../sharing/about-lists';
import { tellParts } from '../../sharing/health-records';
import { isDeletion } from '../../sharing/kinds';
import { asOthersHave, become, isChangedHere, layOver, noteSeen } from '../../sharing/others-have';
import { keepsArchive } from '../../sharing/stays-here';

type Find = () => Fields | undefined;
type Told = { id: string; updatedAt?: Milliseconds };

/** Does it with the records that the change is about as the others have them. A deletion counts for what stands here. */
export function onOthersCopy<T>(op: Fields, work: () => T): T {
  if (!keepsArchive() || isDeletion(op)) return work();
  const putBack = recordsOf(op).map(lend);
  try {
    return work();
  } finally {
    for (const each of putBack) each();
  }
}

function lend(look: Find): () => void {
  const held = look();
  const mine = { ...held };
  const isChanged = !!held && isChangedHere(asId(held.id));
  if (isChanged) become(held, asOthersHave(mine));
  return () => {
    const record = look();
    if (!record) return;
    if (isChanged && layOver(record, mine)) toSave('config');
    noteSeen(record);
  };
}

/** A to-do and its entry in the calendar follow each other. */
function recordsOf(op: Fields): Find[] {
  const { kind, domain } = op;
  const id = asId(op.id);
  const entry = (entryId: unknown) => () => find(state.calendar.events, asId(entryId));
  if (kind === 'calendar') return [entry(id), () => todoWith(id) as Fields | undefined];
  if (kind === 'list-op' && domain !== 'memory') {
    const held = () => heldInList(op);
    return domain === 'todo' && op.op === 'item' ? [held, entry(held()?.calEventId)] : [held];
  }
  if (kind === 'people-op') return [() => find(state.people, asId(mapIn(op, 'person').id))];
  if (kind === 'people-nl-op') {
    const address = asText(op.email).toLowerCase();
    // They know her by the address that she has there.
    const isMeant = (person: Fields) => asText(asOthersHave(person).email).toLowerCase() === address;
    return [() => (state.people as object[] as Fields[]).find(isMeant)];
  }
  const isHealth = kind === 'health-op' || (!kind && op.type === 'health-record');
  return isHealth ? [() => heldMoment(id) as Fields | undefined] : [];
}

/**
 * To call before each push of a computer that doesn't keep the archive, or no more: a handover was undone. Tells how everything is
 * now that was changed while it did.
 */
export async function tellKeptChanges(): Promise<void> {
  const { config, lists, lettersCards, people, calendar } = state;
  const { _othersHave: others } = config;
  if (!others) return;
  const changed = <R extends Told>(records: readonly R[]) =>
    records.filter(({ id }) => Object.hasOwn(others, id));
  // As of then and not as of now: these may have come out of an old backup, and what was written since stands.
  const renewed = <R extends Told>(record: R): R =>
    Object.assign(record, { updatedAt: asTime(record.updatedAt) + 1 });
  // The only ones that the disk can refuse. Then all of it is told with the next pass. Each as it is, and not part by part.
  for (const event of changed(calendar.events)) {
    const stored = await kinhaven.calendar.upsertEvent(renewed({ ...event, _at: {} }));
    if (stored) mirrorCalEvent(stored);
  }
  const tell = (domain: ListChange['domain'], op: 'container' | 'folder' | 'item', record: Told): void => {
    emitListOp({ domain, op, [op]: renewed(record) } as ListChange, record.updatedAt);
  };
  for (const [domain] of sharedLists) {
    for (const container of changed(containersIn(lists[domain] as never)))
      tell(domain, 'container', container);
    for (const item of changed<Told>(lists[domain].items)) tell(domain, 'item', item);
  }
  for (const folder of changed(Object.values(lettersCards.folders))) tell('letters', 'folder', folder);
  for (const item of changed(Object.values(lettersCards.items))) tell('letters', 'item', item);
  for (const person of changed(people))
    emitSyncOp({ kind: 'people-op', person: { ...renewed(person) } }, person.updatedAt);
  for (const id of Object.keys(others)) {
    const record = heldMoment(id);
    if (record)
      tellParts(
        record,
        Object.keys(others[id] ?? {}).filter((name) => !name.startsWith('_')),
        true,
      );
  }
  delete config._othersHave;
  await saveConfig();
  void letGo(Object.values(others).map((parts) => parts?.photo));
}
