// What every run that works on the relay's media store goes by: one account, its key, and the calls to it.

import type { Host } from '../../core/host';
import type { SyncMeta } from '../../sync/sync-meta';
import type { Asking, Binding } from '../binding';
import { familyKey } from '../push-sealed';
import type { Received } from '../request';
import type { MediaFormat } from './chunk-format';

/** Calls the account that the run began with. Rejects once this computer is in another, and then no answer counts. */
export type MediaAsk = (
  call: `${string} /v1/${string}`,
  asking: Omit<Asking, 'at' | 'tells'>,
) => Promise<Received>;

export interface MediaContext extends Pick<MediaFormat, '_mediaFmtWrite'>, Turns {
  readonly ask: MediaAsk;
  /** Throws what `ask` rejects with: to call before a result is noted that no answer has just brought. */
  check(): void;
  readonly key: Buffer;
  /** Where envelopes go. */
  readonly route: EnvelopeRoute;
  readonly deviceId: string;
  readonly now: () => number;
}

export type EnvelopeRoute = '/v1/push' | '/v1/archive/moment';

/** Writes and deletions of one object follow each other: else a reader could find chunks of two under one manifest. */
export interface Turns {
  inTurn<T>(key: string, act: () => Promise<T>): Promise<T>;
  isBusy(key: string): boolean;
}

export interface ContextOptions extends Pick<Host, 'now'> {
  binding: Binding;
  format: MediaFormat;
}

/** This computer joined another account, or left, while a run was under way. */
export class AccountLeft extends Error {
  constructor() {
    super('This computer isn’t connected to that family any more.');
  }
}

/** Throws while this computer is in no account. To be asked after `binding.ready()`. */
export type ArchiveRelayCtx = () => MediaContext;

export function createContexts({ binding, format, now }: ContextOptions): ArchiveRelayCtx {
  const turns = createTurns();
  return () => {
    const { ask, check } = mediaAsk(binding);
    const link = binding.link();
    if (!link) throw new Error(NOT_PAIRED);
    return {
      ...turns,
      ask,
      check,
      key: familyKey(link),
      route: _archiveMomentRoute(binding._syncMeta()),
      deviceId: binding._deviceId(),
      _mediaFmtWrite: () => format._mediaFmtWrite(),
      now,
    };
  };
}

const NOT_PAIRED = 'Relay not paired';

/** For calls that need no key. Throws while this computer is in no account. */
export function mediaAsk(binding: Binding): { ask: MediaAsk; check: () => void } {
  const account = binding.link()?.account;
  if (account === undefined) throw new Error(NOT_PAIRED);

  function current() {
    const link = binding.link();
    if (!link || link.account !== account) throw new AccountLeft();
    return link;
  }

  return {
    check: current,
    async ask(call, asking) {
      // A new token of the same account is taken up on the way.
      const answer = await binding.ask(call, { ...asking, at: current(), tells: ['device', 'version'] });
      current();
      return answer;
    },
  };
}

/**
 * A computer that handed the family over to its phones still holds the admin's token; one that joined as the archive has
 * a way of its own.
 */
export function _archiveMomentRoute({ flippedAt, joinedViaInvite }: Readonly<SyncMeta>): EnvelopeRoute {
  return flippedAt && !joinedViaInvite ? '/v1/push' : '/v1/archive/moment';
}

function createTurns(): Turns {
  const last = new Map<string, Promise<unknown>>();
  return {
    isBusy: (key) => last.has(key),
    inTurn(key, act) {
      const turn = (last.get(key) ?? Promise.resolve()).then(act);
      const ended = turn.then(
        () => undefined,
        () => undefined,
      );
      last.set(key, ended);
      void ended.then(() => {
        if (last.get(key) === ended) last.delete(key);
      });
      return turn;
    },
  };
}
