// The one writer into the family's mailbox: what this computer shares leaves in sealed batches.

import type { PushAnswer, relayMailbox } from '../../shared/bridge/relay-mailbox';
import type { Handlers } from '../../shared/bridge/table';
import { _pushKey } from '../../shared/push-key';
import { carriedSize } from '../archive/carried';
import type { Host } from '../core/host';
import { _packForSync, _photoFile, type SyncItem } from '../sync/packing';
import type { Binding, Link } from './binding';
import { failureOf } from './failure';
import type { PushLedger } from './push-ledger';
import { familyKey, linked, MIB, NO_PROPER_ANSWER, perMib, sealed } from './push-sealed';
import { NoAnswer } from './request';

export interface PushOptions extends Pick<Host, 'dataDir' | 'log' | 'now'> {
  binding: Binding;
  ledger: PushLedger;
}

/** The relay takes no body above it. */
const BODY_MAX = 30 * MIB;
/** Estimated; sealing makes it a third longer. */
const BATCH_RAW = 18 * MIB;
/** Above it an item goes without its photo, which reaches the others through the relay's media store. */
const ITEM_MAX = 25 * MIB;
/** A photo as text, and some margin. */
const PHOTO_GROWTH = 1.37;

export function pushChannels(
  options: PushOptions,
): Pick<Handlers<typeof relayMailbox>, 'relay:unsent' | 'relay:push' | 'relay:push-full'> {
  const { binding, ledger } = options;
  const _relayPushBatched = createPush(options);
  return {
    'relay:unsent': ({ keys }) =>
      linked(binding, async ({ account }) => {
        ledger.trim(account, keys);
        const sent = ledger.keys(account);
        return { ok: true, keys: keys.filter((key) => !sent.has(key)) };
      }),
    'relay:push': ({ events }) => linked(binding, (link) => _relayPushBatched(link, events, false)),
    'relay:push-full': ({ events }) => linked(binding, (link) => _relayPushBatched(link, events, true)),
  };
}

function createPush({ binding, ledger, dataDir, log, now }: PushOptions) {
  /** Keys of what the relay refused for its size. It isn't sent up again before the app starts anew. */
  const tooLarge = new Set<string | null>();
  /** Milliseconds for each MiB. A full batch takes a slow line longer than three minutes. */
  let pace = 20_000;

  return async (link: Link, events: readonly object[], ignoreSent: boolean): Promise<PushAnswer> => {
    const key = familyKey(link);
    if (binding._isArchiveOnly()) return { ok: true, count: 0, skipped: true, archiveOnly: true };
    const offered = events.filter(Boolean) as SyncItem[];
    const known = ignoreSent ? null : ledger.keys(link.account);
    const fresh = offered.filter((item) => !known?.has(_pushKey(item)));
    if (!fresh.length) return { ok: true, count: 0, skipped: true };
    const sendable = fresh.filter((item) => !tooLarge.has(_pushKey(item)));
    let kept = fresh.length - sendable.length;
    let [id, count, blobs] = ['', 0, 0];

    async function send(batch: SyncItem[]): Promise<void> {
      const payload = {
        deviceId: binding._deviceId(),
        updatedAt: now(),
        events: _packForSync(batch, dataDir),
      };
      const body = sealed(payload, key);
      if (body.length > BODY_MAX) return sendLess(batch, body.length);
      const answer = await binding.ask('POST /v1/push', {
        at: link,
        tells: ['device', 'version'],
        body,
        limit: Math.max(180_000, perMib(body, pace)),
        watched: true,
      });
      // Nobody refuses so small a batch for its size.
      const isSmall = body.length < MIB && !(batch.length === 1 && hasPhoto(batch[0]!));
      if (answer.status === 413 && !isSmall) return sendLess(batch, body.length);
      const said = answer.json<{ id: string; error: string }>();
      if (!answer.ok) throw new Error(said.error || `push ${answer.status}`);
      // Some server on the way answered in the relay's place.
      if (!said.id) throw new Error(NO_PROPER_ANSWER);
      // Noted at once, so that after a crash or a lost connection only the rest is sent.
      ledger.add(link.account, batch);
      id = said.id;
      count += batch.length;
      blobs++;
    }

    /** What was too large for the relay: in halves, then without the photo. An item that can't shrink holds up no other. */
    async function sendLess(batch: SyncItem[], bytes: number): Promise<void> {
      const [item] = batch;
      if (batch.length > 1) {
        const half = Math.ceil(batch.length / 2);
        await send(batch.slice(0, half));
        await send(batch.slice(half));
      } else if (hasPhoto(item!)) {
        await send([{ ...item, photo: null }]);
      } else {
        const size = `${Math.ceil(bytes / MIB)} MiB`;
        log('sync', `The relay takes no blob of ${size}: "${item!.id as string}" stays here.`);
        if (item!.id) tooLarge.add(_pushKey(item!));
        kept++;
      }
    }

    const left = () => (kept ? { tooLarge: kept } : {});

    try {
      for (const batch of batchesOf(sendable, dataDir)) await send(batch);
    } catch (error) {
      // The same batch comes again, and all others wait behind it: it gets as long as a snapshot.
      if (error instanceof NoAnswer && error.timedOut) pace = 60_000;
      return { ...failureOf(error), sentEvents: count, sentBlobs: blobs, ...left() };
    }
    if (!blobs) return { ok: true, count, skipped: true, ...left() };
    ledger.add(link.account, [], 'relayLastPush');
    return { ok: true, id, count, blobs, ...left() };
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
  const photo = Math.ceil((_photoFile(item, dataDir)?.size ?? 0) * PHOTO_GROWTH);
  const size = length + photo + carriedSize(item);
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

function hasPhoto({ photo }: SyncItem): boolean {
  // The field can also be a mere flag.
  return typeof photo === 'string' && photo.length > 1;
}
