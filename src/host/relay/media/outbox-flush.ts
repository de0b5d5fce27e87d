// Sends what waits in an archive machine's outbox: of each photo its three sizes, then one small moment that names them.
// What has landed is noted at once, so that a flush that breaks off is taken up where it stopped.

import { existsSync } from 'node:fs';
import type { Flushed, Parked, ParkingReason } from '../../../shared/bridge/relay-outbox';
import { mediaKey, PROXY, TILE } from '../../../shared/media-objects';
import type { Pictures } from '../../archive/pictures';
import type { Places } from '../../archive/places';
import { keptBecause } from '../../../shared/leaving';
import type { Host } from '../../core/host';
import { readHousehold } from '../../core/household';
import { hubFolders, isForFamily } from '../../runs/hub-folders';
import type { Binding } from '../binding';
import { failureOf } from '../failure';
import { askWhy, type LostAccess } from '../lost-access';
import { NoAnswer } from '../request';
import { AccountLeft, type ArchiveRelayCtx, type MediaContext } from './context';
import { _archiveLeanMoment } from './lean-moment';
import {
  queueDelete,
  removeItem,
  type DeleteItem,
  type MomentItem,
  type OutboxFile,
  type OutboxItem,
} from './outbox-file';
import {
  _jpegOf,
  _postEnvelope,
  _putObject,
  _relayRefusal,
  mimeOf,
  RelayRefusal,
  type MediaSource,
} from './upload';

export interface FlushOptions extends Pick<Host, 'dataDir'> {
  binding: Binding;
  access: Pick<LostAccess, '_authLost'>;
  archive: Pick<Places, 'insideData'> & Pick<Pictures, 'decodeImage'>;
  file: OutboxFile;
  /** Moments that a parent deleted before they were sent. */
  withdrawn: Set<string>;
  _archiveRelayCtx: ArchiveRelayCtx;
}

/** "later": nothing is known that speaks for or against it. */
type Outcome = 'sent' | 'later' | { reason: ParkingReason };

const SHARED = { 'x-private': '0' };
const LOST = 'This computer has lost access to your family. Once it is reconnected, its photos go out.';

export function createFlush(options: FlushOptions): () => Promise<Flushed> {
  const { binding, access, file, _archiveRelayCtx } = options;
  let isRunning = false;

  const unparked = () => file._readArchiveOutboxFile().items.filter((item) => !item.parked);

  return async () => {
    const sent: string[] = [];
    const parked: Parked[] = [];
    await binding.ready();
    if (!binding._isArchiveOnly()) return { ok: false, skipped: 'not-archive' };
    if (isRunning) return { ok: true, busy: true };
    isRunning = true;
    try {
      const ctx = _archiveRelayCtx();
      // Each refusal would set a photo aside for good.
      if (access._authLost()) throw new Error(LOST);
      const waiting = unparked();
      const send = createSending(ctx, options);
      for (const { id } of waiting) {
        // A parent may have deleted it while others were sent.
        const item = unparked().find((each) => each.id === id);
        if (!item) continue;
        const outcome = await send(item);
        if (outcome === 'stop') break;
        if (outcome === 'sent') sent.push(id);
        else if (outcome !== 'later') parked.push({ id, ...outcome });
      }
      const began = new Set(waiting.map(({ id }) => id));
      return { ok: true, sent, parked, pending: unparked().filter(({ id }) => began.has(id)).length };
    } catch (error) {
      return { ...failureOf(error), sent, parked };
    } finally {
      isRunning = false;
    }
  };
}

function createSending(ctx: MediaContext, { archive, file, withdrawn, binding, dataDir }: FlushOptions) {
  let folders: ReturnType<typeof hubFolders> | undefined;

  async function sendDelete({ id, del }: DeleteItem): Promise<Outcome> {
    const op = { id: `archdel-${del}`, kind: 'event-del', eventId: del, ts: ctx.now() };
    const outcome = await post(op);
    if (outcome === 'sent')
      file.note((outbox) => {
        removeItem(outbox, id);
        outbox.sent.delete(del);
      });
    return outcome;
  }

  function whyHidden({ id, ev }: MomentItem): { reason: ParkingReason } | null {
    const kept = keptBecause({ ...ev, id }, 'both parents', readHousehold(dataDir));
    if (kept === 'here') return { reason: 'folder-not-on-phones' };
    // Who sees a folder the phones know better, and they have just said so.
    return kept === 'private' ? { reason: kept } : null;
  }

  async function sendMoment(item: MomentItem): Promise<Outcome> {
    const { id, ev, tiers } = item;
    const { folderId, photo } = ev;
    if (folderId) {
      const known = await (folders ??= hubFolders(ctx));
      if (!known) return 'later';
      if (!known.some((row) => row.id === folderId && isForFamily(row)))
        return { reason: 'folder-not-on-phones' };
    }
    const hidden = whyHidden(item);
    if (hidden) return hidden;
    // The queue may have come out of a backup that others had in their hands.
    if (!archive.insideData(photo) || !existsSync(photo)) return { reason: 'file-missing' };
    const mime = mimeOf(photo, false);

    async function land(
      tier: keyof MomentItem['tiers'],
      key: string,
      source: MediaSource | null,
      type: string,
    ) {
      if (source) await _putObject(ctx, key, source, type, SHARED);
      ctx.check();
      change(id, (item) => void ((item as MomentItem).tiers[tier] = true));
    }

    if (!tiers.orig) await land('orig', id, { path: photo }, mime);
    if (!tiers.px) await land('px', mediaKey.proxy(id), await _jpegOf(archive, photo, PROXY), 'image/jpeg');
    if (!tiers.tile) await land('tile', mediaKey.tile(id), await _jpegOf(archive, photo, TILE), 'image/jpeg');
    // That can take minutes, and a parent may have moved or hidden it meanwhile.
    const isMoved = file
      ._readArchiveOutboxFile()
      .items.some(
        (held) => held.id === id && held.del === undefined && (held.ev.folderId ?? '') !== (folderId ?? ''),
      );
    if (isMoved) return 'later';
    const hiddenSince = whyHidden(item);
    if (hiddenSince) return hiddenSince;
    const outcome = await post(_archiveLeanMoment(ev, mime, {}, null, ctx.now));
    const at = ctx.now();
    const isWithdrawn = withdrawn.has(id);
    if (outcome === 'sent')
      file.note((outbox) => {
        // Deleted while it was on its way: the phones have to be told. A queue that was damaged meanwhile deletes nothing.
        if (!removeItem(outbox, id) && isWithdrawn) queueDelete(outbox, id, at);
        outbox.sent.set(id, at);
      });
    return outcome;
  }

  async function post(op: object): Promise<Outcome> {
    const answer = await _postEnvelope(ctx, [op]);
    if ('tooLarge' in answer) return { reason: 'too-large' };
    if (answer.ok) return 'sent';
    const { status } = answer;
    if (status === 401 || status === 403 || status === 413) return { reason: `refused-${status}` };
    throw _relayRefusal('envelope', answer);
  }

  function change(id: string, act: (item: OutboxItem) => void): void {
    file.note(({ items }) => {
      const item = items.find((each) => each.id === id);
      if (item) act(item);
    });
  }

  /** Whether it was this computer that the relay refused, not what it sent: all of it goes once it is let in again. */
  async function isLockedOut(): Promise<boolean> {
    const why = await askWhy(binding);
    ctx.check();
    return why?.valid !== true;
  }

  return async (item: OutboxItem): Promise<Outcome | 'stop'> => {
    const tried = () => change(item.id, (held) => void (held.tries = (held.tries ?? 0) + 1));
    let outcome: Outcome;
    try {
      outcome = await (item.del === undefined ? sendMoment(item) : sendDelete(item));
    } catch (error) {
      if (error instanceof AccountLeft) throw error;
      const status = error instanceof RelayRefusal ? error.status : 0;
      if (status !== 401 && status !== 403) {
        tried();
        // With the relay in trouble the others would fail as well; a photo that can't be read holds up nobody.
        return error instanceof RelayRefusal || error instanceof NoAnswer ? 'stop' : 'later';
      }
      outcome = { reason: `refused-${status}` };
    }
    if (typeof outcome === 'object') {
      const { reason } = outcome;
      if (reason === 'refused-401' && (await isLockedOut())) {
        tried();
        return 'stop';
      }
      change(item.id, (held) => void (held.parked = reason));
    }
    return outcome;
  };
}
