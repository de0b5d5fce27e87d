// Files of the archive that perhaps no record names: what a form has taken in, and what a change has replaced or deleted. They
// stay while a form shows them, and go once nothing names them any more, neither here nor on disk:
//
//   await takeIn(kinhaven.photos.pickAndImport(), (answer) => …);   // noted, and kept until this is done
//   openWriting(markup, { read, files: () => [form.photo] });       // and for as long as the form is open
//   letGo([letter.photo]);                                          // deleted

import type { PhotoField } from '../../../shared/document';
import { eachFile, FILES, pathIn } from '../../../shared/document/files';
import type { Failure, Result } from '../../../shared/result';
import { inSlices } from '../breath';
import { onceABurst } from '../burst';
import { call } from '../hooks';
import { momentsRead } from './long-timeline';
import { isCarried, nameOfCarried } from '../../../shared/document/carried';
import { waitingOps } from '../outbox';
import { isAnyShrinking, savesSettled } from './saving';
import { isRefused, state } from '../state';

declare module '../hooks' {
  interface Hooks {
    /** What the drafts of newsletters show, also those that the disk has refused. */
    filesOfDrafts(): string[];
  }
}

export type Field = PhotoField | null | undefined;

interface Brought {
  path?: string;
  poster?: string | null;
  photos?: readonly Brought[];
  videos?: readonly Brought[];
}

/** By its path the moment that a file belonged to, whose earlier edits go along; blank for any other. */
type Loose = { [path: string]: string };

/** Outlasts the page: a computer may be switched off while a form is open. */
const STORED = 'kh-loose-files';
/** The disk may give tomorrow what it refuses today. */
const ASKED_AGAIN: readonly string[] = ['no-gate', 'error'];

/** To be asked about; at first what the last run of the page has left. */
let asks: Loose | undefined;
/** Being asked about, and those that wait for the next start. Whatever else names a file lets go of it in its turn. */
const asked: Loose = {};
const shown = new Set<() => readonly Field[]>();

/** What the host brings into the archive is kept for as long as `use` takes. Then a form or a record has it, or it goes. */
export async function takeIn<Fields extends Brought, Used>(
  asked: Promise<Result<Fields>>,
  use: (answer: Result<Fields>) => Used | Promise<Used>,
): Promise<Used> {
  const answer = await asked.catch((error: unknown): Failure => {
    console.error('Taking in a file failed:', error);
    return { ok: false, error: 'Could not add that file' };
  });
  const files = answer.ok ? filesIn(answer) : [];
  if (files.length) note(files, '');
  const release = keepShown(() => files);
  try {
    return await use(answer);
  } finally {
    release();
  }
}

/** Keeps the files that `read` answers until the function is called that this answers. */
export function keepShown(read: () => readonly Field[]): () => void {
  shown.add(read);
  return () => {
    const files = read();
    shown.delete(read);
    void letGo(files);
  };
}

let due: Promise<void> | null = null;
let line = Promise.resolve();

/** These needn't stay any longer, unless something else names them. Settles once that is decided. */
export function letGo(files: readonly Field[] = [], momentId = ''): Promise<void> {
  note(files.map(pathIn), momentId);
  // Whoever closes a form saves what it said right after.
  due ??= line = line
    .then(() => new Promise((resolve) => setTimeout(resolve)))
    .then(() => {
      due = null;
      return clearAway();
    })
    .catch((error: unknown) => console.error('Files that nothing names stay in the archive:', error));
  return due;
}

/** Also pictures whose record went when nobody could say so, as after a power cut. */
export async function letGoOfUnnamed(): Promise<void> {
  const all = await kinhaven.carried.all().catch(() => []);
  await momentsRead();
  const { named } = await namedHere();
  const isNamed = (path: string) => named.has(keyOf(path));
  // Records that were lost may come back, and name theirs again.
  const isWhole = !state.config._lostRecords && all.some(isNamed);
  return letGo(isWhole ? all.filter((path) => !isNamed(path)) : []);
}

/**
 * What other devices send is unpacked into the archive first, where it may find the same photo lying already, and a record
 * names that only once all of it is folded: until then nothing goes.
 */
export function whileArriving<T>(bring: () => Promise<T>): Promise<T> {
  const brought = line.then(bring);
  line = brought.then(
    () => undefined,
    () => undefined,
  );
  return brought;
}

async function clearAway(): Promise<void> {
  const loose = toAsk();
  // Pictures that leave their records wait for their turn, and whoever saves these waits for them.
  if (!Object.keys(loose).length || isAnyShrinking()) return;
  await Promise.all([savesSettled(), momentsRead()]);
  // The records on disk aren't yet what they are here.
  if (isRefused()) return;
  // Whoever lets go of one from now on asks anew. A form that is saved now may be missed below, and does so when it closes.
  const now = notShown(Object.entries(loose));
  for (const [path, momentId] of now) {
    asked[path] = momentId;
    delete loose[path];
  }
  const { named, issues, moments } = await namedHere();
  const free = new Map(notShown(now));
  const byMoment = new Map<string, string[]>();
  for (const [path, momentId] of now) {
    // A moment that came back has its files again.
    if (!free.has(path) || moments.has(momentId)) {
      delete asked[path];
      if (!free.has(path)) loose[path] ||= momentId;
      continue;
    }
    const paths = byMoment.get(momentId) ?? [];
    if (named.has(keyOf(path)) || issues.has(keyOf(path))) delete asked[path];
    else paths.push(path);
    if (momentId || paths.length) byMoment.set(momentId, paths);
  }
  for (const [momentId, paths] of byMoment) {
    const { kept } = await kinhaven.relay.purgeDeletedMedia(momentId, paths);
    const stay = new Set(kept.filter(({ why }) => ASKED_AGAIN.includes(why)).map(({ path }) => path));
    for (const path of paths) if (!stay.has(path)) delete asked[path];
  }
  writeSoon();
}

/** Without what a form shows. The other files of that moment wait too: among them may be what was edited in the form. */
function notShown(loose: readonly [path: string, momentId: string][]): [string, string][] {
  const held = new Set([...shown].flatMap((read) => read().map(pathIn)));
  const waiting = new Set(loose.flatMap(([path, momentId]) => (held.has(path) && momentId) || []));
  return loose.filter(([path, momentId]) => !held.has(path) && !waiting.has(momentId));
}

/** What the family's records name as they are now: the disk may not have them yet. */
async function namedHere(): Promise<Record<'named' | 'issues' | 'moments', ReadonlySet<string>>> {
  const { events, newsletters, listOps: _told, ...others } = FILES.stored;
  const named = new Set<string>();
  const add = (path: string): void => void named.add(keyOf(path));
  for (const [key, places] of Object.entries(others))
    eachFile(places, state[key as keyof typeof others], add);
  const issues = new Set(call('filesOfDrafts'));
  eachFile(newsletters, state.newsletters, (path) => void issues.add(keyOf(path)));
  // Of what was sent the others have the pictures. Any other file of an op is this computer's own, and doesn't travel.
  for (const op of waitingOps())
    eachFile(FILES.op, op, (path) => {
      if (isCarried(path)) add(path);
    });
  const moments = await inSlices(state.events, (moment) => {
    eachFile(events[0], moment, add);
    return moment.id;
  });
  return { named, issues, moments: new Set(moments) };
}

/** A record may still name the place of a data folder that was copied from elsewhere. */
function keyOf(path: string): string {
  return nameOfCarried(path) || path;
}

function filesIn({ path, poster, photos = [], videos = [] }: Brought): string[] {
  return [path ?? '', poster ?? '', ...[...photos, ...videos].flatMap(filesIn)].filter(Boolean);
}

function toAsk(): Loose {
  return (asks ??= stored());
}

function stored(): Loose {
  try {
    const text = localStorage.getItem(STORED) ?? '{}';
    const { of, files = {} } = JSON.parse(text) as { of?: string; files?: Loose };
    // Another family's files can be called the same.
    return of === family() ? files : {};
  } catch {
    return {};
  }
}

function note(paths: readonly string[], momentId: string): void {
  const loose = toAsk();
  for (const path of paths) if (path) loose[path] ||= momentId;
  if (paths.length) writeSoon();
}

/** Once for all that go together. */
const writeSoon = onceABurst(() => {
  try {
    localStorage.setItem(STORED, JSON.stringify({ of: family(), files: { ...asked, ...toAsk() } }));
  } catch {
    // It is full.
  }
});

function family(): string {
  return state.config?.accountId ?? '';
}
