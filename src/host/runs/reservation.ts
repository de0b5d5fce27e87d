// Has the relay keep room for a whole run before the first byte goes: a family whose storage is nearly full learns it at
// once, not halfway.

import type { Reservation, StorageUsage } from '../../shared/bridge/import-cloud';
import { failureOf } from '../relay/failure';
import { AccountLeft, type MediaContext } from '../relay/media/context';

export type Reserved =
  | { plan: Reservation }
  /** Nothing may be uploaded. */
  | { stop: 'over-cap' | 'refused-403'; refusal: Record<string, unknown> }
  | { reason: 'plan-unreachable' | `plan-${number}`; error: string };

/** What a run still has to upload. */
export interface Wanted {
  bytes: number;
  count: number;
  source?: 'stream';
}

const LIMIT = 30_000;

export async function reserve(
  { ask, now }: Pick<MediaContext, 'ask' | 'now'>,
  runId: string,
  { bytes, count, source }: Wanted,
): Promise<Reserved> {
  try {
    const answer = await ask('POST /v1/import/plan', { body: { runId, bytes, count, source }, limit: LIMIT });
    const { status } = answer;
    const body = answer.json<Reservation & { ok: boolean; allowed: boolean }>();
    const asked = { bytes, count, at: now() };
    if (status === 507 || status === 403) {
      const stop = status === 507 ? 'over-cap' : 'refused-403';
      return { stop, refusal: { ...body, status, ...asked } };
    }
    const { ok, allowed, reserveId, expiresAt, cap, used, reserved, free } = body;
    if (status !== 200 || ok !== true || allowed !== true || typeof reserveId !== 'string' || !reserveId)
      return { reason: `plan-${status}`, error: `plan ${status}` };
    const room = { cap, used, reserved, free } as Pick<Reservation, 'cap' | 'used' | 'reserved' | 'free'>;
    return { plan: { reserveId, expiresAt: Number(expiresAt) || 0, ...room, ...asked } };
  } catch (error) {
    if (error instanceof AccountLeft) throw error;
    return { reason: 'plan-unreachable', error: (error as Error).message };
  }
}

/** The family's storage on the relay, in bytes. */
export async function _icUsage({ ask }: Pick<MediaContext, 'ask'>): Promise<StorageUsage> {
  try {
    const answer = await ask('GET /v1/usage', { limit: LIMIT });
    if (!answer.ok) return { ok: false, error: `usage-${answer.status}` };
    const {
      cap,
      bytes,
      import: imports,
    } = answer.json<{
      cap: unknown;
      bytes: unknown;
      import: { reserved?: unknown } | null;
    }>();
    const room = { cap: amount(cap), used: amount(bytes), reserved: amount(imports?.reserved) };
    return { ok: true, ...room, free: Math.max(0, room.cap - room.used - room.reserved) };
  } catch (error) {
    return failureOf(error);
  }
}

function amount(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : 0;
}
