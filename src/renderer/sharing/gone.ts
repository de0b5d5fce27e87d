// What this computer has seen deleted. Absence proves nothing: a record can be missing here because a file was damaged or a
// backup put back, or because this computer never had it. Only what stands here may be taken away elsewhere for being gone.

import type { Milliseconds, NewsletterItem, Times } from '../../shared/document';
import { asId, asText, asTime, isRecord, own, put, type Fields } from '../../shared/ops-reducer/foreign';
import { call } from '../core/hooks';
import { state } from '../core/state';
import { forgetBefore, passingSince } from './list-marks';
import { heardByAll } from './other-computers';

declare module '../core/hooks' {
  interface Hooks {
    /** What saved drafts of newsletters show; null while they can't be read. */
    itemsOfDrafts(): Promise<NewsletterItem[] | null>;
  }
}

const DAY = 86_400_000;
/** Longer than a computer is off on a holiday, and than phones remember their changes. */
const KEPT = 31 * DAY;
/** A computer that was sold stands in the family's list for ever. */
const LONGEST_AWAY = 3 * 366 * DAY;
/** The same on every device. */
const FIRST_LIST = /^[rw]l-seed-/;

let prunedAt = 0;

/** By which the card of a letter goes. */
export const CARD_GOES = { kind: 'list-op', domain: 'letters', op: 'del' };

/** `by`: the change that deleted it. The caller saves the settings. */
export function noteGone(id: string, at: Milliseconds, by: Fields): void {
  if (!id) return;
  const gone = (state.config._gone ??= {});
  put(gone, id, Math.max(at, goneAt(id)));
  // The shared rules note when a deletion arrived, and not when it was made.
  const { deletedMoments = {} } = state.config;
  if (Object.hasOwn(deletedMoments, id) && by.kind !== 'health-op') deletedMoments[id] = at;
  put((state.config._goneAs ??= {}), id, whatGoes(by));
  const now = Date.now();
  // Thousands can go at once.
  if (Math.abs(now - prunedAt) < DAY) return;
  prunedAt = now;
  if ([...Object.values(gone), ...passingSince()].some((since) => now - since > KEPT))
    void forgetOldest(gone);
}

/**
 * A computer that was off for longer gets a full copy when it is back, which tells of what stands here alone. A clock that is
 * ahead would bring back what was deleted. What a newsletter or a draft of one shows is remembered for good: it can be sent
 * after years. So are a family's first lists, which any computer may begin with anew. The next save has it.
 */
async function forgetOldest(gone: Times): Promise<void> {
  const now = (await kinhaven.relay.time().catch(() => null)) ?? 0;
  const before = Math.max(Math.min(now, await heardByAll()), now - LONGEST_AWAY) - KEPT;
  forgetBefore(before);
  const drafts = await call('itemsOfDrafts');
  if (drafts === null) return;
  const issues = state.newsletters.flatMap(({ items = [] }) => items);
  const shown = new Set([...issues, ...(drafts ?? [])].map(({ id, eventId }) => eventId ?? id));
  for (const [id, since] of Object.entries(gone)) {
    if (since >= before || shown.has(id) || FIRST_LIST.test(id)) continue;
    delete gone[id];
    delete state.config._goneAs?.[id];
  }
}

/** What a change deletes, in the words in which it is told again: `todo del`, `family-op`. */
function whatGoes({ kind, domain, op }: Fields): string {
  return kind === 'list-op' ? `${asId(domain)} ${asId(op)}` : asId(kind);
}

/** When the record was deleted last; 0 for never. It may have been written again since. */
export function goneAt(id: string): Milliseconds {
  return asTime(own(state.config._gone ?? {}, id));
}

/** The id of what a change deletes for good; blank for any other. Calendar entries have marks of their own. */
export function deletedBy(op: Fields): string {
  const { kind, child, person, folder } = op;
  if (kind === 'event-del') return asId(op.eventId) || asId(op.targetId);
  if (kind === 'health-op') return op.op === 'delete' || op._deleted ? asId(op.id) : '';
  if (kind === 'newsletter-op') return op.op === 'delete' ? asId(op.id) : '';
  if (kind === 'list-op')
    return /^(mem)?del/.test(asText(op.op))
      ? asId(op.itemId) || asId(op.containerId) || asId(op.folderId) || asId(op.email)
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
