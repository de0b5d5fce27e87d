// The family's mailbox as this computer reads it. What is pulled stays on the relay until the page has saved it and
// acknowledges it, so a crash in between costs nothing.

import type { relayMailbox } from '../../shared/bridge/relay-mailbox';
import type { Handlers } from '../../shared/bridge/table';
import { isRecord } from '../../shared/ops-reducer/foreign';
import type { PhoneClips } from '../archive/phone-clips';
import type { Host } from '../core/host';
import { hasRoomFor } from '../core/room';
import { _unpackFromSync, type DeletedMoments, type MediaStore, type SyncItem } from '../sync/packing';
import type { Listed } from '../sync/sync-meta';
import type { Binding, Link } from './binding';
import { failureOf } from './failure';
import { createInherited } from './inherited';
import type { PushLedger } from './push-ledger';
import { envelopeIn, familyKey, linked, NO_PROPER_ANSWER, unsealed } from './push-sealed';

export interface PullOptions extends Pick<Host, 'dataDir' | 'emit' | 'log' | 'now'> {
  binding: Binding;
  ledger: PushLedger;
  archive: MediaStore & Pick<PhoneClips, '_writeMediaChunk'>;
  deletedMoments?: DeletedMoments;
  hasRoom?: typeof hasRoomFor;
}

interface Opened {
  items: SyncItem[];
  isWhole: boolean;
}

/** The relay's limit for one request. */
const ACK_CHUNK = 200;
/**
 * A computer that joins gets gigabytes of photos, so they come in portions: what the page has saved of them is acknowledged
 * and isn't fetched again after a restart.
 */
const PORTION_MS = 120_000;

export function pullChannels(
  options: PullOptions,
): Pick<Handlers<typeof relayMailbox>, 'relay:pull' | 'relay:ack'> {
  const { dataDir, binding, ledger, archive, emit, log, now } = options;
  const { deletedMoments = () => ({}), hasRoom = hasRoomFor } = options;
  /** Blobs that haven't come through: asked for after all others, so that they hold up none. */
  const late = new Set<string>();
  /** Blobs that this key doesn't open. They stay for a device that can, and aren't fetched on every pass. */
  let locked: { key: Buffer; ids: Set<string> } = { key: Buffer.alloc(0), ids: new Set<string>() };
  /** Blobs with photos or films. They stay on the relay for as long as the family needs the room that is left here. */
  const large = new Set<string>();
  /** Of these the page has what could come in without their photos. They come again as a whole. */
  const inPart = new Set<string>();
  /** Blobs that the relay doesn't give. */
  const refused = new Set<string>();
  const inherited = createInherited(binding);
  let isMoreWaiting = false;

  async function pull(link: Link) {
    const key = familyKey(link);
    const listing = await binding.ask(`GET /v1/pull?device=${binding._deviceId()}`, {
      at: link,
      tells: ['version', 'kind'],
      limit: 30_000,
      watched: true,
    });
    if (!listing.ok) throw new Error(`pull ${listing.status}`);
    const { items: own } = listing.json<{ items: Listed[] }>();
    if (!Array.isArray(own)) throw new Error(NO_PROPER_ANSWER);
    const others = await inherited.left(link).catch(() => []);
    const items = [...new Map([...others, ...own].map((listed) => [listed.id, listed])).values()];

    if (!locked.key.equals(key)) locked = { key, ids: new Set() };
    isMoreWaiting = false;
    const events: SyncItem[] = [];
    const ackIds: string[] = [];
    const began = now();
    for (const listed of items.toSorted((a, b) => Number(late.has(a.id)) - Number(late.has(b.id)))) {
      isMoreWaiting = now() - began > PORTION_MS;
      if (isMoreWaiting) break;
      const received = locked.ids.has(listed.id) ? null : await open(listed, link, key);
      if (!received) continue;
      for (const item of received.items) events.push({ ...item, _role: listed.role ?? '' });
      if (received.isWhole) ackIds.push(listed.id);
    }
    inherited.settle(new Set([...locked.ids, ...refused]));
    // Noted as sent, or this computer would send it all back.
    ledger.add(link.account, events, 'relayLastPull');
    const undecryptable = items.filter(({ id }) => locked.ids.has(id)).length;
    return { ok: true as const, events, ackIds, pulled: ackIds.length, undecryptable };
  }

  /** Null when the blob can't be had now. One that isn't whole isn't acknowledged either, and comes again. */
  async function open({ id }: Listed, link: Link, key: Buffer): Promise<Opened | null> {
    if (large.has(id) && !(await hasRoom(dataDir))) return null;
    let envelope: unknown;
    try {
      const answer = await binding.ask(`GET /v1/blob/${encodeURIComponent(id)}`, {
        at: link,
        limit: 60_000,
        patient: true,
      });
      if (!answer.ok) {
        if ([403, 404, 410].includes(answer.status)) refused.add(id);
        return null;
      }
      envelope = envelopeIn(answer.body);
      late.delete(id);
    } catch {
      late.add(id);
      return null;
    }
    let payload: Record<string, unknown>;
    try {
      payload = unsealed(envelope, key);
    } catch {
      locked.ids.add(id);
      return null;
    }
    const sent: unknown[] = Array.isArray(payload.events) ? payload.events : [];
    const isChunk = payload.__mediaChunk === true;
    const isTight = (isChunk || sent.some(bringsFile)) && !(await hasRoom(dataDir));
    if (isTight) large.add(id);
    if (isChunk) return !isTight && archive._writeMediaChunk(payload) ? { items: [], isWhole: true } : null;
    const items: SyncItem[] = [];
    let isWhole = true;
    for (const item of sent) {
      // Without its photo a moment must not reach the page, where its id would then be known.
      if (isTight && bringsFile(item)) isWhole = false;
      else
        try {
          items.push(...(await _unpackFromSync([item], archive, now, deletedMoments())));
        } catch (error) {
          // The disk refuses it.
          log('sync', error);
          isWhole = false;
        }
    }
    if (!isWhole && inPart.has(id)) return null;
    if (isWhole) inPart.delete(id);
    else inPart.add(id);
    return { items, isWhole };
  }

  async function acknowledge(link: Link, ids: readonly string[]) {
    let acked = 0;
    try {
      while (acked < ids.length) {
        const slice = ids.slice(acked, acked + ACK_CHUNK);
        const answer = await binding.ask('POST /v1/ack', {
          at: link,
          tells: ['device', 'version', 'kind'],
          body: { ids: slice },
          limit: 30_000,
        });
        if (!answer.ok) throw new Error(`ack HTTP ${answer.status}`);
        acked += slice.length;
      }
    } catch (error) {
      return { ...failureOf(error), acked };
    }
    inherited.settle(new Set(ids));
    if (isMoreWaiting) emit('relay:poke');
    isMoreWaiting = false;
    return { ok: true as const, acked };
  }

  return {
    'relay:pull': () => linked(binding, pull),
    async 'relay:ack'({ ids }) {
      await binding.ready();
      const link = binding.link();
      return link && ids?.length ? acknowledge(link, ids) : { ok: false };
    },
  };
}

function bringsFile(item: unknown): boolean {
  return isRecord(item) && !!(item['_photo'] || item['_video']);
}
