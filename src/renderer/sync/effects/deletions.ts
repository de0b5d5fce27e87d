// The files of what another device deleted or gave another picture. They go once that is on disk.

import { FILES, filesIn } from '../../../shared/document/files';
import { asId, isRecord, type Fields } from '../../../shared/ops-reducer/foreign';
import { letGo } from '../../core/records/loose-files';
import { state } from '../../core/state';
import { filesOf, forgetDrained } from '../../moments/media-files';
import { momentById } from '../../moments/store';
import { heldInList, itemsOnList } from '../../sharing/about-lists';
import { filesLeft, minding } from './files-left';

export interface Doomed {
  id: string;
  /** Whether this computer held the moment. */
  held: boolean;
  files: string[];
}

const waiting: Doomed[] = [];

/** To be asked before the moment goes. */
export function doomedBy(op: Fields): Doomed {
  const id = asId(op.eventId) || asId(op.targetId);
  return { id, held: !!momentById(id), files: filesOf(id) };
}

export function forgetMedia(doomed: Doomed): void {
  if (doomed.files.length) waiting.push(doomed);
  forgetDrained(doomed.id);
}

/** To be asked before the op is folded. What it answers lets go of the files that nothing names for it afterwards. */
export function replacedBy(op: Fields): () => void {
  const id = pictured(op);
  const before = filesNow(op, id);
  const keepFiles = isOfRecord(op) ? minding(id) : null;
  return () => {
    keepFiles?.();
    if (!before.length) return;
    const after = new Set([...filesNow(op, id), ...filesLeft(id)]);
    const files = before.filter((path) => !after.has(path));
    if (id && !isHere(id)) forgetMedia({ id, held: true, files });
    else if (files.length) waiting.push({ id: '', held: true, files });
  };
}

/** The letter or health record that an op writes or deletes; blank for any other op. */
function pictured(op: Fields): string {
  const { kind, domain, item } = op;
  if (isOfRecord(op)) return asId(op.id);
  if (kind !== 'list-op' || domain !== 'letters') return '';
  return asId(op.itemId) || asId(isRecord(item) && item.id);
}

function isOfRecord({ kind, type }: Fields): boolean {
  return kind === 'health-op' || (!kind && type === 'health-record');
}

function filesNow(op: Fields, id: string): string[] {
  if (id) return isHere(id) ? filesOf(id) : [];
  // A phone that writes an issue anew knows of no files here.
  if (op.kind === 'newsletter-op' && op.op === 'delete')
    return filesIn(
      FILES.stored.newsletters,
      state.newsletters.filter((issue) => issue.id === op.id),
    );
  // A note that the other parent made private leaves this computer as if it was deleted, and may be shared again.
  if (op.kind === 'list-op' && op.domain !== 'notes')
    return [heldInList(op), ...itemsOnList(op)].flatMap((record) => filesIn(FILES.moment, record));
  return [];
}

function isHere(id: string): boolean {
  return Object.hasOwn(state.lettersCards?.items ?? {}, id) || !!momentById(id);
}

export function purgeDeleted(): void {
  for (const { id, files } of waiting.splice(0)) void letGo(files, id);
}
