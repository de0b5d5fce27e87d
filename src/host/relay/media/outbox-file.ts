// The queue of an archive machine's outbox on disk, `archive-outbox.json`. Every change reads it, changes it and writes it
// whole in one step: a parent may add or delete a photo while another is on its way.

import { renameSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { ParkingReason } from '../../../shared/bridge/relay-outbox';
import type { Moment } from '../../../shared/document/index';
import { _atomicWriteSync } from '../../core/atomic-write';
import type { Host } from '../../core/host';
import { asideName, readText } from '../../core/private-file';
import { ensureDataDir } from '../../core/store';

export interface Outbox {
  /** Oldest first. */
  items: OutboxItem[];
  /** When each moment went out this way. */
  sent: Map<string, number>;
}

export type OutboxItem = MomentItem | DeleteItem;

interface Waiting {
  id: string;
  queuedAt: number;
  /** Not tried again. */
  parked?: ParkingReason;
  /** How often it failed. */
  tries?: number;
}

export interface MomentItem extends Waiting {
  ev: QueuedMoment;
  /** What has landed of the original, the proxy and the tile. */
  tiers: { [Tier in 'orig' | 'px' | 'tile']?: true };
  del?: undefined;
}

/** Its own id is "del-" and the moment's. */
export interface DeleteItem extends Waiting {
  del: string;
}

export const QUEUED_FIELDS = [
  'id',
  'ts',
  'addedAt',
  'kidId',
  'type',
  'text',
  'folderId',
  'folderOnly',
  'tags',
  'photo',
] as const satisfies (keyof Moment)[];
export type QueuedMoment = Pick<Moment, (typeof QUEUED_FIELDS)[number]>;

export interface OutboxFile {
  /** Empty when there is none or it can't be read. */
  _readArchiveOutboxFile(): Outbox;
  /** Throws when it can't be written. */
  _saveArchiveOutbox(outbox: Outbox): void;
  /** Writes down what has happened. While the disk refuses, it is remembered and counts all the same. */
  note(change: (outbox: Outbox) => void): void;
  /** Has the phones delete a moment that reached them; a failure is swallowed. */
  _archiveQueueDel(momentId: string): void;
}

/** Of a moment that was pushed out nobody knows any more that it went out. */
export const ARCHIVE_SENT_CAP = 2000;

export function createOutboxFile({ dataDir, log, now }: Pick<Host, 'dataDir' | 'log' | 'now'>): OutboxFile {
  const file = join(dataDir, 'archive-outbox.json');
  let unwritten: ((outbox: Outbox) => void)[] = [];
  /** What stands there couldn't be read, and nothing may be written over it. */
  let inTheWay = false;

  function _readArchiveOutboxFile(): Outbox {
    let outbox: Outbox = { items: [], sent: new Map() };
    inTheWay = false;
    try {
      const text = readText(file);
      if (text !== null) outbox = parse(text);
    } catch {
      inTheWay = true;
    }
    for (const change of unwritten) change(outbox);
    return outbox;
  }

  function _saveArchiveOutbox({ items, sent }: Outbox): void {
    ensureDataDir(dataDir);
    if (inTheWay) {
      const aside = asideName(file, now());
      renameSync(file, aside);
      inTheWay = false;
      log('outbox', `The queue for the phones can't be read. It is kept as ${basename(aside)}.`);
    }
    const newest = [...sent].toSorted(([, a], [, b]) => a - b).slice(-ARCHIVE_SENT_CAP);
    _atomicWriteSync(file, JSON.stringify({ v: 1, items, sent: Object.fromEntries(newest) }));
    unwritten = [];
  }

  function note(change: (outbox: Outbox) => void): void {
    unwritten.push(change);
    try {
      _saveArchiveOutbox(_readArchiveOutboxFile());
    } catch (error) {
      log('outbox', error);
    }
  }

  return {
    _readArchiveOutboxFile,
    _saveArchiveOutbox,
    note,
    _archiveQueueDel: (momentId) => note((outbox) => void queueDelete(outbox, momentId, now())),
  };
}

/** False when its deletion waits already. */
export function queueDelete({ items }: Outbox, momentId: string, queuedAt: number): boolean {
  if (items.some(({ del }) => del === momentId)) return false;
  items.push({ id: `del-${momentId}`, del: momentId, queuedAt });
  return true;
}

/** False when it isn't there. */
export function removeItem({ items }: Outbox, id: string): boolean {
  const at = items.findIndex((item) => item.id === id);
  if (at >= 0) items.splice(at, 1);
  return at >= 0;
}

/** Throws when the text holds no record. */
function parse(text: string): Outbox {
  const { items, sent } = JSON.parse(text) as { items?: unknown; sent?: unknown };
  const isLedger = typeof sent === 'object' && sent !== null && !Array.isArray(sent);
  return {
    items: Array.isArray(items) ? (items as OutboxItem[]).filter(Boolean) : [],
    sent: new Map(isLedger ? Object.entries(sent as Record<string, number>) : []),
  };
}
