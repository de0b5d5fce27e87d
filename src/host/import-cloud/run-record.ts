// What is kept of each import that may go to the family.

import type {
  FolderOrigin,
  FolderVis,
  HoldReason,
  ImportFolder,
  ImportRunState,
  Reservation,
  RunReason,
} from '../../shared/bridge/import-cloud';
import { isRecord } from '../../shared/ops-reducer/foreign';
import { tierKeys } from '../runs/tier-keys';

export interface RunRecord {
  v: 1;
  readonly runId: string;
  createdAt: number;
  folder: ImportFolder;
  state: ImportRunState;
  /** Why it stopped. */
  reason: RunReason | null;
  plan: Reservation | null;
  /** When the phones were told of its folder; 0: not yet. */
  folderSent: number;
  /** It was on its way to them once: they may know of it, and the admin may have closed it. */
  folderOffered?: boolean;
  /** A parent paused it. */
  paused: boolean;
  folderVis?: FolderVis;
  folderOrigin?: FolderOrigin;
  refusal?: Record<string, unknown>;
  /** The account that a parent sent it to. */
  account?: string;
}

export interface ImportRun extends RunRecord {
  items: RunItem[];
  /** When each moment went out. Never shortened: this is how its deletion still reaches the phones years later. */
  sent: Map<string, number>;
  /** Where the item of a moment stands. */
  at: Map<string, number>;
}

export type ItemState = 'queued' | 'media' | 'sent' | 'held';
export type Tier = 'orig' | 'px' | 'tile';
export type Tiers = { [T in Tier]?: true };

export interface RunItem {
  /** Of its moment, whose media have their keys from it; null for an earlier import that belongs to no moment. */
  id: string | null;
  path: string;
  kind: 'photo' | 'video';
  takenAt: number | null;
  /** What has landed on the relay. */
  tiers: Tiers;
  size: number;
  poster?: string;
  big?: true;
  /** An earlier import brought the file. */
  dup?: true;
  st: ItemState;
  reason: HoldReason | null;
  heldAt?: number;
  mime?: string;
  /** How many chunks a clip has. */
  n?: number;
  /** Its moment was on its way once. Even where no answer came, the phones may have it. */
  offered?: true;
  orphanTiers?: string[];
}

/** One whose moment is known. */
export type KnownItem = RunItem & { id: string };

export interface RunChange {
  r?: Partial<RunRecord>;
  /** The items that `t` and `p` change. */
  i?: number | number[];
  t?: Tiers;
  p?: Partial<RunItem>;
  /** Moments that went out, and when. */
  s?: Record<string, number>;
}

export function apply(run: ImportRun, { r, i = [], t, p, s }: RunChange): void {
  if (r) Object.assign(run, r);
  for (const at of [i].flat()) {
    const item = run.items[at];
    if (item && t) item.tiers = { ...item.tiers, ...t };
    if (item && p) Object.assign(item, p);
  }
  for (const [id, time] of Object.entries(s ?? {})) {
    run.sent.set(id, time);
    const item = run.items[run.at.get(id) ?? -1];
    if (item) Object.assign(item, { st: 'sent', reason: null });
  }
}

export function decode(record: unknown): ImportRun | null {
  const { items, sent, ...more } = (record ?? {}) as RunRecord & { items?: RunItem[]; sent?: unknown };
  if (!Array.isArray(items) || !items.every((item) => isRecord(item) && isRecord(item.tiers))) return null;
  const ledger = typeof sent === 'object' && sent !== null ? (sent as Record<string, number>) : {};
  return { ...more, items, sent: new Map(Object.entries(ledger)), at: indexOf(items) };
}

export function encode(run: ImportRun): object {
  return { ...run, at: undefined, sent: Object.fromEntries(run.sent) };
}

export function indexOf(items: readonly RunItem[]): Map<string, number> {
  return new Map(items.flatMap(({ id }, at) => (id === null ? [] : [[id, at]])));
}

/** Whether it may still go. */
export function isWaiting(item: RunItem): item is KnownItem {
  return item.id !== null && (item.st === 'queued' || item.st === 'media');
}

export function isQueued(item: RunItem): item is KnownItem {
  return item.id !== null && item.st === 'queued';
}

/** Asked anew after each wait: it is uploaded meanwhile, or a parent deletes or moves it. */
export function hasLanded({ st }: KnownItem): boolean {
  return st === 'media';
}

export const TIERS: readonly Tier[] = ['orig', 'px', 'tile'];

/** The relay's keys of what has landed of an item. */
export function landedKeys({ id, tiers }: KnownItem): string[] {
  return TIERS.filter((tier) => tiers[tier]).map((tier) => tierKeys[tier](id));
}
