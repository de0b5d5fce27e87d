// The family's two standing documents on the relay: the snapshot that the phones read, and the state by which this
// computer hands the family over to them.

import type { relayMailbox } from '../../shared/bridge/relay-mailbox';
import type { Handlers } from '../../shared/bridge/table';
import { hostWord, type Host } from '../core/host';
import { NOT_SAVED, noteAsked, settleAsked } from './asked';
import type { Binding, Link } from './binding';
import {
  envelopeIn,
  familyKey,
  linked,
  MIB,
  NO_PROPER_ANSWER,
  perMib,
  sealed,
  sealedText,
  unsealed,
} from './push-sealed';
import type { Received } from './request';

export interface SnapshotOptions extends Pick<Host, 'emit' | 'log' | 'now' | 'platform'> {
  binding: Binding;
}

interface Stamped {
  flip?: string | number;
}

const TOLD = ['device', 'version'] as const;
const SECOND = 1000;
/** Of each sealed document of a handover. */
const FLIP_MAX = 29 * MIB;

export function snapshotChannels({
  binding,
  emit,
  log,
  now,
  platform,
}: SnapshotOptions): Pick<
  Handlers<typeof relayMailbox>,
  'relay:snapshot-read' | 'relay:snapshot-push' | 'relay:flip' | 'relay:flip-undo'
> {
  let writing: Promise<unknown> = Promise.resolve();

  /** One after the other: of two that overlap the older one could land last, even over a handover. */
  function inTurn<Answer>(act: () => Promise<Answer>): Promise<Answer> {
    const turn = writing.then(act);
    writing = turn.catch(() => undefined);
    return turn;
  }

  async function currentSnapshot(link: Link) {
    const answer = await readSnapshot(binding, link);
    if (answer.status === 404) return { ok: true as const, snapshot: null };
    if (!answer.ok) throw new Error(`snapshot ${answer.status}`);
    let envelope: unknown;
    try {
      envelope = envelopeIn(answer.body);
    } catch (cause) {
      throw new Error(NO_PROPER_ANSWER, { cause });
    }
    try {
      const snapshot = unsealed(envelope, familyKey(link));
      return { ok: true as const, snapshot, writtenAt: writtenAt(answer) };
    } catch {
      // Sealed under another key: no phone of this family reads it either.
      return { ok: true as const, snapshot: null };
    }
  }

  /** The relay's clock and this computer's may be a day apart. Undefined from a relay that doesn't tell. */
  function writtenAt({ headers }: Received): number | undefined {
    const told = String(headers['x-updated-at'] ?? '');
    const at = Number(told) || Date.parse(told);
    const relayNow = binding.relayNow();
    return at && relayNow ? now() - Math.max(0, relayNow - at) : undefined;
  }

  async function pushSnapshot(link: Link, snapshot: Uint8Array) {
    const body = sealedText(Buffer.from(snapshot).toString(), familyKey(link));
    const limit = 60 * SECOND + perMib(body, 60 * SECOND);
    const answer = await binding.ask('PUT /v1/snapshot', { at: link, tells: TOLD, body, limit });
    const said = answer.json<{ ok: boolean; bytes: number; error: string }>();
    if (!answer.ok) throw new Error(said.error || `snapshot ${answer.status}`);
    if (said.ok !== true) throw new Error(said.error || NO_PROPER_ANSWER);
    return { ...said, ok: true as const };
  }

  async function flip(link: Link, statePayload: Stamped, snapshot: Stamped, flipAt: string | number) {
    const key = familyKey(link);
    if (binding._syncMeta().joinedViaInvite)
      throw new Error('Only the family’s own computer can do this — this machine joined by invite.');
    if (binding._isArchiveOnly()) throw new Error('Already flipped — this computer is the archive now.');
    if (!statePayload || !snapshot || !flipAt) throw new Error('Flip payload incomplete');
    if (statePayload.flip !== flipAt || snapshot.flip !== flipAt) throw new Error('Flip stamps disagree');
    const state = sealed(statePayload, key);
    if (state.length > FLIP_MAX)
      throw new Error(
        `Family document too large to hand over (${state.length} bytes) — tell the developers.`,
      );
    // Before anything leaves: once the phones have taken over, it is too late for a full disk or a power cut.
    noteAsked(binding, 'flipping', flipAt);

    const first = await write('state', state);
    if (!first.ok) settleAsked(binding, 'flipping');
    accept(first, 'Handover document refused');
    try {
      // Only now: a phone that sees the stamp must find the document.
      const stamped = sealed(snapshot, key);
      if (stamped.length > FLIP_MAX) throw new Error(`Snapshot too large: ${stamped.length}`);
      accept(await write('snapshot', stamped), 'Flip snapshot refused');
      if (!settleAsked(binding, 'flipping', { archiveOnly: true, flippedAt: flipAt }))
        throw new Error(NOT_SAVED);
    } catch (error) {
      // The stamped snapshot may be there although this computer goes on as before.
      await cancel(link).then(
        () => settleAsked(binding, 'flipping'),
        (failure: unknown) => log('flip', failure),
      );
      throw error;
    }
    return { ok: true as const, flippedAt: flipAt };

    async function write(document: 'state' | 'snapshot', body: Buffer): Promise<Received> {
      log('flip', `${document} PUT start (${body.length} bytes)`);
      const began = now();
      const limit = 120 * SECOND + perMib(body, 60 * SECOND);
      const answer = await binding.ask(`PUT /v1/${document}`, { at: link, tells: TOLD, body, limit });
      log('flip', `${document} PUT done ${answer.status} (${now() - began}ms)`);
      return answer;
    }
  }

  /**
   * Ends a handover that was cut off: what the phones may have read holds, and nothing else does. In its turn, or it would cancel
   * one that is under way.
   */
  async function endHandover(link: Link): Promise<void> {
    const { flipping } = binding._syncMeta();
    if (!flipping) return;
    const { snapshot } = await currentSnapshot(link);
    const isOut = snapshot?.flip === flipping || snapshot?.cp === 1;
    if (!isOut) await cancel(link);
    settleAsked(binding, 'flipping', isOut ? { archiveOnly: true, flippedAt: flipping } : {});
    // The page learns what this computer is now.
    if (isOut) emit('relay:poke');
  }

  async function undo(link: Link) {
    const key = familyKey(link);
    const { flippedAt, joinedViaInvite } = binding._syncMeta();
    if (!flippedAt || joinedViaInvite) throw new Error('Nothing to undo on this machine');
    const current = await readSnapshot(binding, link);
    if (current.ok && isHubs(current.body, key))
      throw new Error(
        'A phone has already taken over — the flip can’t be undone from here. The phones are the family’s copy now.',
      );
    await cancel(link);
    const isNoted = binding.updateSyncMeta((meta) => {
      delete meta.archiveOnly;
      delete meta.flippedAt;
    });
    if (!isNoted) throw new Error(NOT_SAVED);
    return { ok: true as const };
  }

  /** A phone that finds a stamp which no handover document carries adopts nothing. */
  async function cancel(link: Link): Promise<void> {
    const body = sealed({ v: 2, flipCancelled: true, at: now() }, familyKey(link));
    const answer = await binding.ask('PUT /v1/state', { at: link, tells: TOLD, body, limit: 60 * SECOND });
    accept(answer, 'Couldn’t neutralise the handover document');
  }

  function accept(answer: Received, what: string): void {
    if (!answer.ok) throw new Error(_relayWriteError(answer, what, platform));
  }

  return {
    'relay:snapshot-read': () =>
      linked(binding, async (link) => {
        if (binding._syncMeta().flipping)
          await inTurn(() => endHandover(link)).catch((error: unknown) => log('flip', error));
        return currentSnapshot(link);
      }),
    'relay:snapshot-push': ({ snapshot }) =>
      inTurn(() =>
        linked(binding, async (link) => {
          // Written over it, nobody could tell any more whether the phones have taken over.
          await endHandover(link);
          if (binding._isArchiveOnly()) throw new Error('archive-only device');
          return pushSnapshot(link, snapshot);
        }),
      ),
    'relay:flip': ({ statePayload, snapshot, flipAt }) =>
      inTurn(() => linked(binding, (link) => flip(link, statePayload, snapshot, flipAt))),
    'relay:flip-undo': () => inTurn(() => linked(binding, undo)),
  };
}

/** It can be large, so it may take its time as long as it moves. */
export function readSnapshot(
  binding: Binding,
  link: Link,
  headers?: Record<string, string>,
): Promise<Received> {
  return binding.ask('GET /v1/snapshot', {
    at: link,
    tells: TOLD,
    headers,
    limit: 30 * SECOND,
    patient: true,
  });
}

/** The sentence for a refused document. */
export function _relayWriteError(
  answer: Pick<Received, 'status' | 'json'>,
  what: string,
  platform: NodeJS.Platform,
): string {
  const { error } = answer.json<{ error: string }>();
  if (error === 'not-hub')
    return `The admin phone holds this family’s archive, so this ${hostWord(platform)} can’t publish the handover. That is the mobile-first shape working as intended — this machine backs the family up, it doesn’t author for it.`;
  return error || `${what}: ${answer.status}`;
}

/** Whether a phone that holds the family's authority wrote it. */
function isHubs(body: Buffer, key: Buffer): boolean {
  try {
    return unsealed(envelopeIn(body), key).cp === 1;
  } catch {
    return false;
  }
}
