// What a shared folder holds, and how it is read. Nobody fills up whoever reads it, and nothing in it is acknowledged: each
// time it holds the whole family as a newcomer gets it, behind the latest changes.

import type { QueuedOp } from '../../shared/document';
import { isCarried } from '../../shared/document/carried';
import { asId, asTime, mapIn, type Fields } from '../../shared/ops-reducer/foreign';
import type { Result } from '../../shared/result';
import { myRole } from '../core/basics';
import { inSlices } from '../core/breath';
import { state } from '../core/state';
import { _sync, activeTransport } from '../core/sync-state';
import { markOf } from '../core/text-mark';
import { isOfFullCopy } from '../sharing/about';
import { syncPushSoon } from '../sharing/ask-for-pass';
import { forBothParents } from '../sharing/door';
import { buildSeedCorpus } from './seed-corpus';

/** The drive may lose the file, so what it has already is offered again after this long. */
const OFFERED_EVERY = 300_000;
/** Longer texts are pictures, which tell by their end. */
const LONG = 2000;

let offered = { mark: '', at: 0 };
/** What was read of the folder before. */
const known = new Set<string>();
/** What nobody may change here as things are. */
const refused: Fields[] = [];
/** Files of the others that are all here and saved. */
let seen: string[] = [];
let arrived: string[] = [];

/**
 * No relay stamps whose it is, so the sender says. `isAsked`: a parent wants it, who may just have paired with another family.
 * Answers as the host does.
 */
export async function pushToFolder(
  changes: readonly QueuedOp[],
  isAsked: boolean,
): Promise<Result<{ count: number; isMore?: boolean }>> {
  // A pass comes every half minute, and a recipe book with its photos takes a second to hand over.
  const marks = await inSlices([...changes, ...(await buildSeedCorpus())], (op) => markOf(inShort(op)));
  const mark = [_sync.folder.folder, myRole(), markOf(marks.join())].join(' ');
  const isThere = mark === offered.mark && Math.abs(Date.now() - offered.at) < OFFERED_EVERY;
  if (isThere && !isAsked) return { ok: true, count: 0 };
  // Judged only now: a parent may have hidden some of it meanwhile.
  const copy = await buildSeedCorpus();
  const latest = withEachPictureOnce(forBothParents(changes as readonly object[] as readonly Fields[]));
  const shared = forBothParents([...latest, ...copy].map((op) => ({ ...op, _role: myRole() })));
  const answer = await kinhaven.sync.push(shared);
  if (answer.ok && answer.isMore) syncPushSoon();
  else if (answer.ok) offered = { mark, at: Date.now() };
  return answer;
}

/** This computer uses the relay now: whoever still reads the folder is to see that nothing more comes that way. */
export async function leaveFolder(): Promise<void> {
  const { paired, folder } = _sync.folder;
  const mark = `left ${folder}`;
  if (!paired || !folder || offered.mark === mark) return;
  if ((await kinhaven.sync.push(forBothParents([]))).ok) offered = { mark, at: Date.now() };
}

/** Of a record that was changed ten times the last change brings the picture, and the others say that it is elsewhere. */
function withEachPictureOnce(changes: readonly Fields[]): Fields[] {
  const told = new Set<string>();
  const once = changes.toReversed().map((op) => {
    const item = mapIn(op, 'item');
    if (!isCarried(item.photo)) return op;
    const isLast = !told.has(asId(item.id));
    told.add(asId(item.id));
    return isLast ? op : { ...op, item: { ...item, photo: '1' } };
  });
  return once.toReversed();
}

/**
 * What is new in it. Both sides tell everything, and a setting that nobody ever changed has no time by which the later one
 * would stand: there the admin's counts, and where both began a family of their own each keeps theirs.
 */
export async function pullFromFolder() {
  const answer = await kinhaven.sync.pull(seen);
  if (!answer.ok) return answer;
  arrived = answer.marks ?? [];
  _sync.isAlone = !!answer.isAlone;
  if (answer.isMore) syncPushSoon();
  const events = await inSlices<Fields, Fields>(answer.events, (op) => (isNew(op) && asSettled(op)) || []);
  return { ...answer, events: [...refused.splice(0), ...events] };
}

/**
 * Nobody tells it once more when it is shared again, as over the relay: it is judged at each pass until then. Of moments the
 * changes are, which are told beside them.
 */
export function judgeAgain(op: Fields): void {
  const isMoment = !op.kind && op.type !== 'health-record';
  if (activeTransport() === 'folder' && !isMoment) refused.push(op);
}

/** To call once all of it is saved. Answers whether that brought back what was lost here: it holds the whole family. */
export function folderSaved(): boolean {
  seen = arrived;
  return !!state.config._lostRecords && seen.length > 0;
}

function isNew(op: Fields): boolean {
  const mark = `${asId(op.id)} ${markOf(inShort(op))}`;
  const isKnown = known.has(mark);
  known.add(mark);
  return !isKnown;
}

function inShort(told: object): string {
  const text = JSON.stringify(told);
  if (text.length <= LONG) return text;
  return JSON.stringify(told, (_, value: unknown) =>
    typeof value === 'string' && value.length > LONG ? `${value.length} ${value.slice(-LONG / 10)}` : value,
  );
}

function asSettled(op: Fields): Fields | null {
  const { _role, ...unsigned } = op;
  const isSameRole = _role === myRole();
  const told = isSameRole ? unsigned : op;
  const { kind } = op;
  if (kind === 'names-op' && isSameRole) return null;
  if (!isOfFullCopy(op) || (_role === 'admin' && !isSameRole)) return told;
  if (kind === 'names-op' || kind === 'health-share-op') return asTime(op.ts) ? told : null;
  if (kind !== 'folder-op' || asTime(mapIn(op, '_at')['folder.visibility'])) return told;
  const { visibility: _visibility, ...folder } = mapIn(op, 'folder');
  return { ...told, folder };
}
