// What this computer has seen deleted. Absence proves nothing: a record can be missing here because a file was damaged or a
// backup put back, or because this computer never had it. Only what stands here may be taken away elsewhere for being gone.

import type { Milliseconds, NewsletterItem, Times } from '../../shared/document';
import { asId, asText, asTime, isRecord, own, put, type Fields } from '../../shared/ops-reducer/foreign';
import { call } from '../core/hooks';
import { state } from '../core/state';
import { isAhead } from './clocks';

declare module '../core/hooks' {
  interface Hooks {
    /** What saved drafts of newsletters show; null while they can't be read. */
    itemsOfDrafts(): Promise<NewsletterItem[] | null>;
  }
}

declare module '../../shared/document/config' {
  interface Config {
    /** By the records' ids. The lasting marks of folders, people and moments are the family's own. */
    _gone?: Times;
    /** What each of them was (`whatGoes`). */
    _goneAs?: { [id: string]: string };
  }
}

const DAY = 86_400_000;
/** Longer than a computer is off on a holiday, and than phones remember their changes. */
const KEPT = 31 * DAY;

/** What is noted of lists beside their deletions: when words were told late, and when a sharing was heard of. */
const TOLD_LATE = /^(told|heard of) /;

let prunedAt = 0;

/** `by`: the change that deleted it. The caller saves the settings. */
export function noteGone(id: string, at = Date.now(), by?: Fields): void {
  if (!id) return;
  const gone = (state.config._gone ??= {});
  put(gone, id, Math.max(at, goneAt(id)));
  if (by) put((state.config._goneAs ??= {}), id, whatGoes(by));
  const now = Date.now();
  // Thousands can go at once.
  if (Math.abs(now - prunedAt) < DAY) return;
  prunedAt = now;
  const told = Object.entries(state.config._at ?? {}).filter(([name]) => TOLD_LATE.test(name));
  if ([...Object.entries(gone), ...told].some(([, since]) => now - since > KEPT)) void forgetOldest(gone);
}

/**
 * A clock that is ahead would bring back what was deleted. What a newsletter or a draft of one shows is remembered for good:
 * it can be sent after years. The next save has it.
 */
async function forgetOldest(gone: Times): Promise<void> {
  const now = (await kinhaven.relay.time().catch(() => null)) ?? 0;
  forgetTelling(now);
  const drafts = await call('itemsOfDrafts');
  if (drafts === null) return;
  const issues = state.newsletters.flatMap(({ items = [] }) => items);
  const shown = new Set([...issues, ...(drafts ?? [])].map(({ id, eventId }) => eventId ?? id));
  for (const [id, since] of Object.entries(gone)) {
    if (now - since <= KEPT || shown.has(id)) continue;
    delete gone[id];
    delete state.config._goneAs?.[id];
  }
}

/** What was told late counts as that only as long as somebody may tell it once more. */
function forgetTelling(now: Milliseconds): void {
  const times = state.config._at ?? {};
  for (const [name, since] of Object.entries(times)) {
    if (!TOLD_LATE.test(name) || now - since <= KEPT) continue;
    delete times[name];
    delete times[name.replace(/^told/, 'written').replace(/^heard of/, 'shown')];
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

/** When others lost sight of a list or note that is private here and goes on; 0 for one that never was. */
export function shutAt(id: string): Milliseconds {
  return asTime(own(state.config._at ?? {}, `shut ${id}`));
}

/** The caller saves the settings. */
export function noteShut(id: string, at: Milliseconds): void {
  put((state.config._at ??= {}), `shut ${id}`, Math.max(at, shutAt(id)));
}

/** When a list or note was shared again; by this computer's own clock too, where the other one is far ahead. */
export function shownAgainAt(id: string): Milliseconds[] {
  const times = state.config._at ?? {};
  return [`shown ${id}`, `heard of ${id}`].map((name) => asTime(own(times, name))).filter(Boolean);
}

/** The caller saves the settings. */
export function noteShownAgain(id: string, at: Milliseconds): void {
  const times = (state.config._at ??= {});
  put(times, `shown ${id}`, at);
  put(times, `heard of ${id}`, isAhead(at) ? Date.now() : at);
}

/** When the words of a record were written that others told later, as of `toldAt`; 0 for what was told at once. */
export function writtenBefore(id: string, toldAt: Milliseconds): Milliseconds {
  const times = state.config._at ?? {};
  return asTime(own(times, `told ${id}`)) === toldAt ? asTime(own(times, `written ${id}`)) : 0;
}

/** The caller saves the settings. */
export function noteWrittenBefore(id: string, toldAt: Milliseconds, writtenAt: Milliseconds): void {
  const times = (state.config._at ??= {});
  put(times, `told ${id}`, toldAt);
  put(times, `written ${id}`, writtenAt);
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
