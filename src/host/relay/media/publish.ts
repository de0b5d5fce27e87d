// Carries out what the page wants published: originals within a budget, tiles and proxies, and the removal of originals that
// it names. The relay's own listing is the only record of what is there.

import { access, constants, stat } from 'node:fs/promises';
import type { PublishEntry, relayMedia, Withdrawn } from '../../../shared/bridge/relay-media';
import type { Handlers } from '../../../shared/bridge/table';
import { isDeleted, mayLeave } from '../../../shared/leaving';
import { mediaBaseId, mediaKey, type MediaEntry } from '../../../shared/media-objects';
import type { Result } from '../../../shared/result';
import type { Places } from '../../archive/places';
import type { Host } from '../../core/host';
import { readHousehold } from '../../core/household';
import type { Binding } from '../binding';
import { answering } from '../failure';
import { AccountLeft, mediaAsk, type ArchiveRelayCtx, type MediaAsk, type MediaContext } from './context';
import { _putObject, deleteObject, mimeOf, putThumb, UnreadableFile, visibility } from './upload';

export interface PublishingOptions extends Pick<Host, 'dataDir'> {
  binding: Binding;
  archive: Pick<Places, 'insideData'>;
  _archiveRelayCtx: ArchiveRelayCtx;
  /** Bytes of recent media that this computer keeps on the relay. */
  budget?: number;
}

interface Listing {
  eventIds: string[];
  /** Null when the relay tells the keys only. */
  items: MediaEntry[] | null;
}

type Answered = 'relay:media-sync' | 'relay:media-list' | 'relay:thumb-put' | 'relay:media-refresh';

const BUDGET = 500 * 1024 * 1024;
const ARCHIVE_ONLY = { ok: false, error: 'archive-only device' } as const;

export function publishingChannels(options: PublishingOptions): Pick<Handlers<typeof relayMedia>, Answered> {
  const { binding, archive, dataDir, _archiveRelayCtx, budget = BUDGET } = options;

  /** The length of a file that may be sent; 0 for any other. */
  async function sizeOf(path: unknown): Promise<number> {
    // Paths come with the moments of other devices.
    if (!archive.insideData(path)) return 0;
    try {
      const found = await stat(path);
      await access(path, constants.R_OK);
      return found.isFile() ? found.size : 0;
    } catch {
      return 0;
    }
  }

  /** By now: a parent may have deleted the moment, or kept its folder to this computer, while the files before it went. */
  function isKeptBy(eventId: string, folderId: PublishEntry['folderId']): boolean {
    const id = mediaBaseId(eventId);
    const household = readHousehold(dataDir);
    return (
      isDeleted(id, household.config) ||
      !mayLeave({ id, folderId: folderId ?? null }, 'own devices', household)
    );
  }

  async function publish(
    ctx: MediaContext,
    entries: readonly PublishEntry[],
    published: ReadonlySet<string>,
  ): Promise<{ done: string[]; failed: string[] }> {
    const [done, failed]: string[][] = [[], []];
    let used = 0;
    for (const { eventId, path, video, priv, folderId } of entries) {
      if (used >= budget) break;
      const size = await sizeOf(path);
      const isThere = published.has(eventId);
      // One file above the whole budget must not stand in the way of all the others, at this pass and every later one.
      const isTooLarge = size > budget;
      if (!size || (isTooLarge && !isThere)) failed!.push(eventId);
      if (!size || isTooLarge) continue;
      used += size;
      // Another pass may be sending it.
      if (isThere || ctx.isBusy(eventId)) continue;
      if (used > budget) break;
      if (isKeptBy(eventId, folderId)) continue;
      try {
        await _putObject(ctx, eventId, { path }, mimeOf(path, video), visibility(priv));
        done!.push(eventId);
      } catch (error) {
        if (error instanceof AccountLeft) throw error;
        // Anything else is the relay's or the line's trouble: the next pass sends it again.
        if (error instanceof UnreadableFile) failed!.push(eventId);
      }
    }
    return { done: done!, failed: failed! };
  }

  async function letGo(
    ctx: MediaContext,
    { items }: Listing,
    withdrawn: readonly Withdrawn[],
    entries: readonly PublishEntry[],
  ): Promise<void> {
    const files = new Map(withdrawn.map(({ eventId, path }) => [eventId, path]));
    const wanted = new Set(entries.map(({ eventId }) => eventId));
    // Who published what isn't known without the items.
    for (const entry of items ?? []) {
      const { eventId } = entry;
      if (!files.has(eventId) || wanted.has(eventId) || !isComputers(entry)) continue;
      const path = files.get(eventId);
      if (path !== undefined && !(await sizeOf(path))) continue;
      await deleteObject(ctx, eventId).catch(ignoreOffline);
    }
  }

  return {
    async 'relay:media-sync'({ desired, noPrune, withdrawn, overwrite }) {
      return answering(binding, async () => {
        if (binding._isArchiveOnly() && !noPrune) return ARCHIVE_ONLY;
        const ctx = _archiveRelayCtx();
        const entries = listOf(desired).filter(Boolean);
        const listing = await listMedia(ctx.ask).catch(ignoreOffline);
        const known = listing?.ok ? listing : { eventIds: [], items: null };
        if (!noPrune) await letGo(ctx, known, listOf(withdrawn).filter(Boolean), entries);
        const published = new Set(noPrune && overwrite ? [] : known.eventIds);
        const { done, failed } = await publish(ctx, entries, published);
        return { ok: true, pushed: done.length, kept: entries.length, done, failed };
      });
    },

    'relay:media-list': () => answering(binding, () => listMedia(mediaAsk(binding).ask)),

    'relay:thumb-put': ({ eventId, dataUrl, proxy, priv }) =>
      answering(binding, async () => {
        if (binding._isArchiveOnly()) return ARCHIVE_ONLY;
        if (!binding.link()?.key || !eventId || !dataUrl) return { ok: false };
        const jpeg = Buffer.from(dataUrl.slice(dataUrl.indexOf(',') + 1), 'base64');
        // What a page answers that couldn't draw the picture.
        if (!jpeg.length) return { ok: false };
        const key = proxy ? mediaKey.proxy(eventId) : mediaKey.tile(eventId);
        await putThumb(_archiveRelayCtx(), key, jpeg, visibility(priv));
        return { ok: true };
      }),

    'relay:media-refresh': ({ eventId }) =>
      answering(binding, async () => {
        if (binding._isArchiveOnly()) return ARCHIVE_ONLY;
        if (!binding.link()?.key || !eventId) return { ok: false };
        await deleteObject(_archiveRelayCtx(), eventId);
        return { ok: true };
      }),
  };
}

/** What the relay's media store holds whole. */
export async function listMedia(ask: MediaAsk): Promise<Result<Listing>> {
  const answer = await ask('GET /v1/media', { limit: 30_000 });
  if (!answer.ok) return { ok: false, error: `HTTP ${answer.status}` };
  const { eventIds, items } = answer.json<{ eventIds: unknown; items: unknown }>();
  return {
    ok: true,
    eventIds: listOf(eventIds as string[]).filter((key) => typeof key === 'string'),
    items: Array.isArray(items)
      ? (items as (Partial<MediaEntry> | null)[]).filter(
          (entry): entry is MediaEntry => typeof entry?.eventId === 'string' && !!entry.eventId,
        )
      : null,
  };
}

function ignoreOffline(error: unknown): null {
  if (error instanceof AccountLeft) throw error;
  return null;
}

/** Whether it is an original that a computer of the family sent. Tiles, proxies and what phones sent stay for good. */
function isComputers({ eventId, origin, role }: MediaEntry): boolean {
  const isPermanent = eventId.startsWith('t-') || eventId.endsWith('-px');
  const isImported = origin === 'import' || eventId.endsWith('-ov');
  // Letters and health records come from phones only, whose older uploads carry no origin.
  const isPhones = origin === 'phone' || /^(lc|h)-/.test(eventId);
  return !isPermanent && !isImported && !isPhones && role !== 'archive';
}

function listOf<T>(value: readonly T[] | undefined): readonly T[] {
  return Array.isArray(value) ? (value as readonly T[]) : [];
}
