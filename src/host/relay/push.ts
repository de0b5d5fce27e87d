// The one writer into the family's mailbox: what this computer shares leaves in sealed batches.

import type { PushAnswer, relayMailbox } from '../../shared/bridge/relay-mailbox';
import type { Handlers } from '../../shared/bridge/table';
import type { Host } from '../core/host';
import { _packForSync, _photoFile, type SyncItem } from '../sync-folder/packing';
import type { Binding, Link } from './binding';
import { failureOf } from './failure';
import { _pushKey, _trimPushLedger, type PushLedger } from './push-ledger';
import { familyKey, linked, MIB, NO_PROPER_ANSWER, perMib, sealed } from './push-sealed';

export interface PushOptions extends Pick<Host, 'dataDir' | 'log' | 'now'> {
  binding: Binding;
  ledger: PushLedger;
}

/** Estimated; sealing makes it a third longer. The relay takes 30 MB. */
const BATCH_RAW = 18 * MIB;
/** Above it an item goes without its photo, which reaches the others through the relay's media store. */
const ITEM_MAX = 25 * MIB;
/** A photo as text, and some margin. */
const PHOTO_GROWTH = 1.37;
const TOO_LARGE =
  'Something you added is too large for your family’s relay and stays on this computer. Everything else was sent.';

export function pushChannels(
  options: PushOptions,
): Pick<Handlers<typeof relayMailbox>, 'relay:push' | 'relay:push-full'> {
  const { binding } = options;
  const _relayPushBatched = createPush(options);
  return {
    'relay:push': ({ events }) => linked(binding, (link) => _relayPushBatched(link, events, false)),
    'relay:push-full': ({ events }) => linked(binding, (link) => _relayPushBatched(link, events, true)),
  };
}

function createPush({ binding, ledger, dataDir, log, now }: PushOptions) {
  /** Keys of what the relay refused for its size. It isn't sent up again before the app starts anew. */
  const tooLarge = new Set<string | null>();

  return async (link: Link, events: readonly object[], ignoreSent: boolean): Promise<PushAnswer> => {
    const key = familyKey(link);
    if (binding._isArchiveOnly()) return { ok: true, count: 0, skipped: true, archiveOnly: true };
    const offered = events.filter(Boolean) as SyncItem[];
    const known = ignoreSent ? null : ledger.keys(link.account);
    const fresh = offered.filter((item) => !known?.has(_pushKey(item)));
    if (!fresh.length) return { ok: true, count: 0, skipped: true };
    const sendable = fresh.filter((item) => !tooLarge.has(_pushKey(item)));
    let isWhole = sendable.length === fresh.length;
    let [id, count, blobs] = ['', 0, 0];

    /** In parts, when the relay refuses the batch for its size. */
    async function send(batch: SyncItem[]): Promise<void> {
      const payload = {
        deviceId: binding._deviceId(),
        updatedAt: now(),
        events: _packForSync(batch, dataDir),
      };
      const body = sealed(payload, key);
      const answer = await binding.ask('POST /v1/push', {
        at: link,
        tells: ['device', 'version'],
        body,
        // On a slow line a full batch takes more than three minutes and would never arrive.
        limit: Math.max(180_000, perMib(body, 20_000)),
        watched: true,
      });
      const lighter = answer.status === 413 ? lighten(batch, body.length) : null;
      if (lighter) {
        for (const part of lighter) await send(part);
        if (!lighter.length) leaveOut(batch[0]!, body.length);
        return;
      }
      const said = answer.json<{ id: string; error: string }>();
      if (!answer.ok) throw new Error(said.error || `push ${answer.status}`);
      // Some server on the way answered in the relay's place.
      if (!said.id) throw new Error(NO_PROPER_ANSWER);
      // Noted at once, so that after a crash or a lost connection only the rest is sent.
      ledger.add(link.account, batch, trim);
      id = said.id;
      count += batch.length;
      blobs++;
    }

    function leaveOut(item: SyncItem, bytes: number): void {
      const size = `${Math.ceil(bytes / MIB)} MiB`;
      log('sync', `The relay takes no blob of ${size}: "${item.id as string}" stays here.`);
      if (item.id) tooLarge.add(_pushKey(item));
      isWhole = false;
    }

    const trim = (meta: { relayPushed?: string[] }) =>
      void (meta.relayPushed = _trimPushLedger(meta.relayPushed ?? [], offered));

    try {
      for (const batch of batchesOf(sendable, dataDir)) await send(batch);
      // A full copy begins anew after any failure, so one that lacks this must count as sent.
      if (!isWhole && !ignoreSent) throw new Error(TOO_LARGE);
    } catch (error) {
      return { ...failureOf(error), sentEvents: count, sentBlobs: blobs };
    }
    ledger.add(link.account, [], (meta) => void (meta.relayLastPush = new Date(now()).toISOString()));
    return { ok: true, id, count, blobs };
  };
}

/** Weighed as they go out: looking at each photo of a whole archive first would hold up the app. */
export function* batchesOf(items: readonly SyncItem[], dataDir: string): Generator<SyncItem[]> {
  let batch: SyncItem[] = [];
  let weight = 0;
  for (const each of items) {
    const weighed = weigh(each, dataDir);
    if (!weighed) continue;
    if (batch.length && weight + weighed.size > BATCH_RAW) {
      yield batch;
      batch = [];
      weight = 0;
    }
    batch.push(weighed.item);
    weight += weighed.size;
  }
  if (batch.length) yield batch;
}

/** The item as it travels, and how long that will be; null for what can't be written down. */
function weigh(item: SyncItem, dataDir: string): { item: SyncItem; size: number } | null {
  const length = lengthOf(item);
  if (length === null) return null;
  const size = length + Math.ceil((_photoFile(item, dataDir)?.size ?? 0) * PHOTO_GROWTH);
  if (size <= ITEM_MAX) return { item, size };
  const bare = { ...item, photo: null };
  return { item: bare, size: lengthOf(bare)! };
}

function lengthOf(item: SyncItem): number | null {
  try {
    return JSON.stringify(item).length;
  } catch {
    return null;
  }
}

/** What to send in place of a refused batch: nothing for a lone item that can't shrink, null when size isn't the reason. */
function lighten(batch: readonly SyncItem[], bytes: number): SyncItem[][] | null {
  const [first] = batch;
  // The field can also be a mere flag.
  const hasPhoto = typeof first!.photo === 'string' && first!.photo.length > 1;
  if (batch.length === 1 && hasPhoto) return [[{ ...first, photo: null }]];
  if (bytes < MIB) return null;
  const half = Math.ceil(batch.length / 2);
  return batch.length === 1 ? [] : [batch.slice(0, half), batch.slice(half)];
}
