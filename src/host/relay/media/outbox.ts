// An archive machine keeps the family's media and sends nothing by itself. This is its one way out: photos that a parent
// added there by hand wait here until they have gone to the phones as a phone would send them, and so do their deletions.

import { existsSync } from 'node:fs';
import type { Enqueued, Moved, relayOutbox, Retracted } from '../../../shared/bridge/relay-outbox';
import type { Handlers } from '../../../shared/bridge/table';
import type { Host } from '../../core/host';
import { answering } from '../failure';
import { createFlush, type FlushOptions } from './outbox-flush';
import { queueDelete, QUEUED_FIELDS, removeItem, type QueuedMoment } from './outbox-file';

/** Runs that send whole imports: exactly one of the two ways takes a moment out. */
export interface ImportRuns {
  /** The id of the run that sent the moment. */
  _icWasSentAnywhere(momentId: string): string | undefined;
  /** Every run that holds the moment unsent leaves it to this outbox. */
  _icYieldToP111(momentId: string): void;
  /** Withdraws a deleted moment: a run sent it before, or held it and won't send it now. */
  _icRetract(momentId: string): 'sent' | 'dropped' | undefined;
}

export interface OutboxOptions extends Omit<FlushOptions, 'withdrawn'>, Pick<Host, 'now'> {
  imports?: ImportRuns;
}

export function outboxChannels(options: OutboxOptions): Handlers<typeof relayOutbox> {
  const { binding, archive, file, imports, now } = options;
  const withdrawn = new Set<string>();
  const flush = createFlush({ ...options, withdrawn });

  function enqueue(event: Parameters<Handlers<typeof relayOutbox>['archive:moment-enqueue']>[0]['event']) {
    const skip = (skipped: Extract<Enqueued, { skipped?: unknown }>['skipped']) =>
      ({ ok: false, skipped }) as const;
    if (!binding._isArchiveOnly()) return skip('not-archive');
    const { id, source, movedByUser, scope, photo, video } = event ?? {};
    if (!id || typeof id !== 'string') return { ok: false, error: 'no id' } as const;
    if (source === 'import' && !movedByUser) return skip('import');
    if (imports?._icWasSentAnywhere(id))
      return { ok: true, already: true, sentBy: 'import', queued: false } as const;
    if (scope === 'private') return skip('private');
    if (video || !photo || typeof photo !== 'string' || /^data:/i.test(photo))
      return skip('not-a-photo-file');
    if (!archive.insideData(photo) || !existsSync(photo)) return skip('not-in-archive');

    const outbox = file._readArchiveOutboxFile();
    if (outbox.items.some((item) => item.id === id) || outbox.sent.has(id))
      return { ok: true, already: true, queued: false } as const;
    const kept = QUEUED_FIELDS.filter((field) => event[field] !== undefined);
    const ev = Object.fromEntries(kept.map((field) => [field, event[field]])) as unknown as QueuedMoment;
    outbox.items.push({ id, ev, queuedAt: now(), tiers: {} });
    file._saveArchiveOutbox(outbox);
    imports?._icYieldToP111(id);
    return { ok: true, queued: true } as const;
  }

  function move({ id, folderId, folderOnly }: Moved) {
    const outbox = file._readArchiveOutboxFile();
    const waiting = outbox.items.find((item) => item.id === id);
    if (!waiting || waiting.del !== undefined) return { ok: true, queued: false } as const;
    Object.assign(waiting.ev, { folderId, folderOnly });
    // Only where it lay kept it here.
    if (waiting.parked === 'folder-not-on-phones' || waiting.parked === 'private') delete waiting.parked;
    file._saveArchiveOutbox(outbox);
    return { ok: true, queued: !waiting.parked } as const;
  }

  function retract(id: string): Retracted {
    if (!binding._isArchiveOnly() || !id) return { ok: false, skipped: 'not-archive' };
    const outbox = file._readArchiveOutboxFile();
    const atRun = imports?._icRetract(id);
    if (!outbox.sent.has(id) && atRun !== 'sent') {
      withdrawn.add(id);
      const held = outbox.items.find((item) => item.id === id);
      if (held?.parked) file.note((current) => void removeItem(current, id));
      else if (removeItem(outbox, id)) file._saveArchiveOutbox(outbox);
      const isDropped = (held && !held.parked) || atRun === 'dropped';
      return isDropped ? { ok: true, dropped: true } : { ok: true, notSent: true };
    }
    if (!queueDelete(outbox, id, now())) return { ok: true, already: true, queued: false };
    file._saveArchiveOutbox(outbox);
    return { ok: true, queued: true };
  }

  return {
    'archive:moment-enqueue': ({ event }) => answering(binding, async () => enqueue(event)),
    'archive:moment-moved': (moment) => answering(binding, async () => move(moment)),
    'archive:moment-retract': ({ id }) => answering(binding, async () => retract(id)),
    'archive:moment-status'() {
      const { items } = file._readArchiveOutboxFile();
      return {
        ok: true,
        pending: items.filter(({ parked }) => !parked).map(({ id }) => id),
        parked: items.flatMap(({ id, parked }) => (parked ? [{ id, reason: parked }] : [])),
      };
    },
    'archive:moment-flush': flush,
  };
}
