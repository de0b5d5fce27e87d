// Brings home what the family's phones published, as ordinary files of the archive, and tells the relay up to which time
// all of it is safe here. Each call is one pass: listing, disk and what the page knows are read afresh, so that nothing is
// lost by a pass that ends early.

import { dirname } from 'node:path';
import type {
  MediaFileRows,
  Drained,
  DrainedFile,
  DrainProgress,
  DrainRequest,
  HealedFile,
  MediaFiles,
  relayDrain,
} from '../../../shared/bridge/relay-drain';
import type { Handlers } from '../../../shared/bridge/table';
import { isItemKey, type MediaEntry } from '../../../shared/media-objects';
import type { Host } from '../../core/host';
import type { Binding } from '../binding';
import { answering } from '../failure';
import { NoAnswer } from '../request';
import { AccountLeft, type ArchiveRelayCtx, type MediaContext } from './context';
import { _drainWatermark, originalOf, selectMedia } from './drain-selection';
import {
  bringHome,
  flushFolder,
  hasRoom,
  noteNames,
  readManifest,
  sizeOf,
  type DrainArchive,
} from './drain-store';

export interface DrainingOptions extends Pick<Host, 'emit'> {
  binding: Binding;
  archive: DrainArchive;
  _archiveRelayCtx: ArchiveRelayCtx;
}

const MAX = 500;
const BUDGET = 4 * 1024 ** 3;
/** After this many small calls in a row without an answer the line is taken to be down, and the rest waits for the next pass. */
const UNANSWERED = 3;
/** The page hears of what came when a pass ends: an app that is quit before that fetches all of it again. */
const PORTION_MS = 30_000;
/** A film of more chunks than this, about 100 MB, may take longer than the app is open, and so comes last. */
const LONG = 12;

export function drainChannels(options: DrainingOptions): Handlers<typeof relayDrain> {
  const { binding, _archiveRelayCtx } = options;
  const names = new Set<string>();
  /** Long ones: they come after everything else, each in a pass of its own. */
  const films = new Set<string>();
  return {
    'relay:media-drain': (written) =>
      answering(binding, async () => {
        const request = JSON.parse(new TextDecoder().decode(written)) as DrainRequest;
        const ctx = _archiveRelayCtx();
        // Before any call, so that files that are here find their records without the relay.
        const healed = await confirm(request.heal);
        const answer = await answering(binding, () => drain(ctx, options, request, { names, films }));
        return { ...answer, healed };
      }),
  };
}

async function drain(
  ctx: MediaContext,
  { binding, archive, emit }: DrainingOptions,
  request: DrainRequest,
  { names, films }: { names: Set<string>; films: Set<string> },
): Promise<Omit<Drained, 'healed'>> {
  const { max = MAX, budget = BUDGET } = request;
  const isCoParent = binding._isCoParentDevice();
  const items = await list(ctx);
  const home = await heldOf(items, request.have);
  const { phone, toFetch } = selectMedia(items, {
    held: home,
    own: setOf(request.own),
    moments: setOf(request.moments),
    lost: setOf(request.lost),
    deleted: setOf(request.skip),
    isCoParent,
  });

  const total = toFetch.length;
  if (total) await noteNames(names, archive);
  const tell = (progress: Omit<DrainProgress, 'total'>) =>
    emit('media-drain:progress', { ...progress, total } satisfies DrainProgress);
  tell({ phase: 'start', done: 0 });

  const taken: DrainedFile[] = [];
  let [failed, bytes, unanswered, stopped] = [0, 0, 0, false];
  const began = ctx.now();
  const queue = toFetch.toSorted((a, b) => Number(films.has(a)) - Number(films.has(b)));
  for (const key of queue) {
    const isToBeTold = taken.length > 0 && (films.has(key) || ctx.now() - began > PORTION_MS);
    stopped = taken.length >= max || bytes >= budget || isToBeTold;
    if (stopped || unanswered >= UNANSWERED) break;
    // The relay would be asked about every photo of the family, minute after minute, for nothing.
    if (!(await hasRoom(archive, 'photos')) && !(await hasRoom(archive, 'videos'))) break;
    try {
      const manifest = await readManifest(ctx, key);
      unanswered = 0;
      if (manifest.n > LONG && !films.has(key)) {
        films.add(key);
        queue.push(key);
        continue;
      }
      const file = await bringHome(ctx, archive, key, manifest, names);
      bytes += file.bytes;
      const proxyOnly = originalOf(key) !== key;
      taken.push({ eventId: key, ...file, mime: manifest.mime, proxyOnly, item: isItemKey(key) });
    } catch (error) {
      if (error instanceof AccountLeft) throw error;
      failed++;
      if (error instanceof NoAnswer) unanswered++;
    }
    tell({ phase: 'working', done: taken.length + failed, bytes });
  }

  for (const { eventId } of taken) home.add(eventId);
  for (const folder of new Set(taken.map(({ path }) => dirname(path)))) await flushFolder(folder);
  // The family's archive is the admin's: a co-parent's computer vouches for nothing.
  const through = isCoParent ? 0 : await report(ctx, _drainWatermark(phone, home));
  const remaining = Math.max(0, total - taken.length - failed);
  tell({ phase: 'done', done: taken.length, bytes, remaining: total - taken.length });
  return { ok: true, taken, failed, bytes, remaining, stopped, through };
}

/** A row of the page's ledger is a claim; a file is a fact. */
async function confirm(heal: MediaFiles | undefined): Promise<HealedFile[]> {
  const healed: HealedFile[] = [];
  for (const [eventId, path] of filesOf(heal)) if (await sizeOf(path)) healed.push({ eventId, path });
  return healed;
}

async function list(ctx: MediaContext): Promise<MediaEntry[]> {
  const answer = await ctx.ask('GET /v1/media', { limit: 30_000 });
  if (!answer.ok) throw new Error(`list ${answer.status}`);
  const { items } = answer.json<{ items: (Partial<MediaEntry> | null)[] }>();
  if (!Array.isArray(items)) throw new Error('This relay is too old to drain from (no media index).');
  return items.filter((entry): entry is MediaEntry => typeof entry?.eventId === 'string' && !!entry.eventId);
}

/** Which of the listed objects, and of the originals of listed previews, lie on this disk now. */
async function heldOf(items: readonly MediaEntry[], have: DrainRequest['have']): Promise<Set<string>> {
  const files = new Map(filesOf(have));
  const held = new Set<string>();
  for (const key of new Set(items.flatMap(({ eventId }) => [eventId, originalOf(eventId)]))) {
    const path = files.get(key);
    if (path && (await sizeOf(path))) held.add(key);
  }
  return held;
}

/** Answers the time that the relay took over. */
async function report(ctx: MediaContext, through: number): Promise<number> {
  if (!through) return 0;
  try {
    const answer = await ctx.ask('POST /v1/media/drained', { body: { through }, limit: 30_000 });
    return (answer.ok && answer.json<{ through: number }>().through) || 0;
  } catch (error) {
    if (error instanceof AccountLeft) throw error;
    // The next pass says it again.
    return 0;
  }
}

function filesOf(files: DrainRequest['have']): (readonly [key: string, path: string])[] {
  if (typeof files !== 'object' || files === null) return [];
  const rows = Array.isArray(files) ? (files as MediaFileRows) : Object.entries(files as MediaFiles);
  return rows.filter(([, path]) => typeof path === 'string' && path);
}

function setOf(ids: readonly string[] | undefined): Set<string> {
  return new Set(Array.isArray(ids) ? (ids as readonly string[]) : []);
}
