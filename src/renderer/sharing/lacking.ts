// What this computer lacks: records that the phones' copy of the family names, and that are neither here nor were seen
// deleted. A file was damaged, a backup put back, or another computer spoke for the family until now. All of it rides on in
// the phones' copy as it stood there, which keeps it for the next start too, until it is here again.

import { asId, asText, asTime, isRecord, put, type Fields } from '../../shared/ops-reducer/foreign';
import { breathe } from '../core/breath';
import { saveConfig, state } from '../core/state';
import { heldMoment } from './about';
import { _folderIsLocalOnly, folderById, isKeptToAdmin } from './folders';
import { goneIds } from './gone';
import { mayLeave } from './push-set';
import { _healthDefaultScope } from './scopes';

/** What hasn't come back after this long doesn't come by itself. */
const HOPE = 14 * 86_400_000;

/** In the form of the phones' copy, without the rows of what is here. */
let lacking: Fields = {};
let ids = new Set<string>();
/** The whole copy, until a pass takes what it tells. */
let unheard: Fields | null = null;

/** Answers whether a phone leads the family. Rejects when the copy can't be read. */
export async function readPhonesCopy(): Promise<boolean> {
  const answer = await kinhaven.relay.snapshotRead();
  if (!answer.ok) throw new Error(answer.error);
  const { gone, ...copy } = answer.snapshot ?? {};
  if (copy.cp === 1) return true;
  const at = asTime(copy.updatedAt);
  const { _toldPhonesAt, _putBackAfter, _lostRecords } = state.config;
  // Two computers' clocks can't be compared, but this one knows its own copy again.
  const isOwn = at === _toldPhonesAt;
  if (!isOwn && keepHidden(copy)) await saveConfig();
  // Taking in a long copy was work enough for one turn.
  await breathe();
  note(copy);
  // It names what was here. The power can go before it is noted that the moments couldn't be read.
  if (at && isOwn && !_lostRecords && !_putBackAfter && lacksMoments()) {
    state.config._lostRecords = 'gone';
    await saveConfig();
  }
  if (at && (state.config._lostRecords === 'gone' || !(isOwn || at === _putBackAfter)))
    unheard = { ...copy, gone, writtenAt: answer.writtenAt ?? at };
  return false;
}

/** Whether the phones' copy tells what no pass has taken in yet. */
export function hasPhonesNews(): boolean {
  return unheard !== null;
}

export function takePhonesNews(): Fields | null {
  const news = unheard;
  unheard = null;
  return news;
}

/** What the phones read from now on: what is here, and what they had and this computer lacks. */
export function withLacking<Copy extends object>(copy: Copy): Copy {
  noteAgain();
  if (!ids.size) return copy;
  const whole = Object.entries(copy).map(([name, part]) => [name, joined(part, lacking[name])]);
  return Object.fromEntries(whole) as Copy;
}

/** Whether the family has a record of this id that isn't here. What the relay holds of it stays as it is. */
export function isLacking(id: string | null | undefined): boolean {
  return !!id && ids.has(id);
}

export function lacksAnything(): boolean {
  noteAgain();
  return ids.size > 0;
}

/** Whether moments of the family should be here and aren't: an empty timeline is no new one then. */
export function lacksMoments(): boolean {
  noteAgain();
  return !!state.config._lostMoments || [...rowsIn([lacking.timeline, lacking.index])].length > 0;
}

/** Whether a newcomer would get a family with holes in it, and count as supplied. */
export function lacksShared(now = Date.now()): boolean {
  noteAgain();
  const { config } = state;
  // The moments stand in the index too. The others travel in no copy.
  const { timeline: _timeline, doses: _doses, newsletters: _issues, newsletter: _last, ...more } = lacking;
  const isMissing = [...rowsIn(more)].some(isForBoth);
  if (isMissing === (config._lacksSince === undefined)) {
    if (isMissing) config._lacksSince = now;
    else delete config._lacksSince;
    void saveConfig();
  }
  return isMissing && now - (config._lacksSince ?? now) < HOPE;
}

/** Some of it may have come since; where nothing is missing, a long timeline isn't gone through for it. */
function noteAgain(): void {
  if (ids.size) note(lacking);
}

function note(copy: Fields): void {
  const known = goneIds();
  const { family, people, newsletters, calendar, lists, lettersCards, config } = state;
  const here = [family, people, newsletters, calendar.events, lists, lettersCards, config.folders];
  const gone = new Set(known);
  const held = new Map([...rowsIn(here)].map((row) => [asId(row.id), row]));
  for (const [id, { listId, catId }] of held) {
    gone.delete(id);
    // The phones show nothing of an item whose list is missing.
    const list = asId(listId ?? catId);
    if (!list || held.has(list)) known.add(id);
  }
  // A list takes what is on it along.
  for (const { id, listId, catId } of rowsIn(copy.lists)) {
    if (gone.has(asId(listId ?? catId))) known.add(asId(id));
  }
  lacking = missingIn(copy, known);
  ids = new Set([...rowsIn(lacking)].map(({ id }) => asId(id)));
}

/** Every record with an id, however deep it lies; what a record itself holds isn't looked at. */
function* rowsIn(part: unknown): Generator<Fields> {
  if (typeof part !== 'object' || part === null) return;
  for (const inner of Object.values(part) as unknown[]) {
    if (isRecord(inner) && asId(inner.id)) yield inner;
    else yield* rowsIn(inner);
  }
}

/** The copy without the rows of records that are known. */
function missingIn(copy: Fields, known: ReadonlySet<string>): Fields {
  const isMissing = (row: unknown) => {
    const id = isRecord(row) && asId(row.id);
    return !!id && !known.has(id) && !heldMoment(id);
  };
  const missing: Fields = {};
  for (const [name, part] of Object.entries(copy)) {
    if (Array.isArray(part)) put(missing, name, part.filter(isMissing));
    else if (!isRecord(part)) put(missing, name, part);
    else if (!asId(part.id)) put(missing, name, missingIn(part, known));
    else if (isMissing(part)) put(missing, name, part);
  }
  return missing;
}

/** What is here wins. Where nothing is, the phones keep what they had. */
function joined(own: unknown, kept: unknown): unknown {
  if (Array.isArray(own)) return Array.isArray(kept) ? newestFirst([...own, ...kept]) : own;
  if (!isRecord(own) || !isRecord(kept)) return own || kept || own;
  const both: Fields = { ...kept };
  for (const [name, value] of Object.entries(own)) put(both, name, joined(value, kept[name]));
  return both;
}

function newestFirst(rows: unknown[]): unknown[] {
  const at = (row: unknown) => (isRecord(row) && Date.parse(asText(row.ts))) || 0;
  return rows.some(at) ? rows.toSorted((a, b) => at(b) - at(a)) : rows;
}

function isForBoth(row: Fields): boolean {
  const { id, visibility, scope, ty, f, k } = row;
  if (visibility) return visibility === 'family';
  if (scope) return scope === 'shared';
  // A row of the index.
  return (
    !ty || mayLeave({ id: asId(id), type: asText(ty), folderId: asId(f), kidId: asId(k) }, 'both parents')
  );
}

/** What was hidden by another computer since this one spoke stays hidden, whatever its own older settings say. */
function keepHidden({ folders, healthShare }: Fields): boolean {
  const { config } = state;
  let hasChanged = false;
  for (const { id, visibility, reach } of rowsIn(folders)) {
    const folderId = asId(id);
    if (!folderById(folderId)) continue;
    if (visibility === 'custom' && !isKeptToAdmin(folderId)) {
      put((config.folderVisibility ??= {}), folderId, { visibility, parentIds: [] });
      hasChanged = true;
    }
    if (reach === 'local' && !_folderIsLocalOnly(folderId)) {
      put((config.folderReach ??= {}), folderId, reach);
      hasChanged = true;
    }
  }
  for (const [person, scope] of Object.entries(isRecord(healthShare) ? healthShare : {})) {
    if (scope === 'shared' || _healthDefaultScope(person) === 'private') continue;
    put((config.healthShare ??= {}), person, 'private');
    hasChanged = true;
  }
  return hasChanged;
}
