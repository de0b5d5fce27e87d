// What every call that carries the family's sealed records has in common.

import type { Failure } from '../../shared/result';
import { _decBlob, _encBlob } from '../core/envelope';
import type { Binding, Link } from './binding';
import { answering } from './failure';

export const MIB = 1_048_576;
export const NO_PROPER_ANSWER = 'Your family’s relay gave no proper answer. Try again in a few minutes.';
const NOT_PAIRED = 'Relay not paired';

/**
 * Runs calls to the account that this computer is in now; every failure becomes an answer. Each call takes `at: link`, so
 * that nothing of one family reaches another when a parent changes the account meanwhile.
 */
export function linked<Answer>(
  binding: Binding,
  act: (link: Link) => Promise<Answer>,
): Promise<Answer | Failure> {
  return answering(binding, () => {
    const link = binding.link();
    if (!link) throw new Error(NOT_PAIRED);
    return act(link);
  });
}

export function familyKey({ key }: Link): Buffer {
  if (!key) throw new Error(NOT_PAIRED);
  return key;
}

/** Written piece by piece: as one text, a batch of photos would hold up the app twice as long. */
export function sealed(record: object, key: Uint8Array): Buffer {
  return sealedText(JSON.stringify(record), key);
}

export function sealedText(text: string, key: Uint8Array): Buffer {
  const { data, ...head } = _encBlob(text, key);
  const start = `${JSON.stringify(head).slice(0, -1)},"data":"`;
  const body = Buffer.allocUnsafe(start.length + data.length + 2);
  body.write(start, 'latin1');
  body.write(data, start.length, 'latin1');
  body.write('"}', body.length - 2, 'latin1');
  return body;
}

/** Throws for what isn't JSON. An envelope is plain ASCII. */
export function envelopeIn(body: Buffer): unknown {
  return JSON.parse(body.toString('latin1'));
}

/** Throws when this key doesn't open the envelope. */
export function unsealed(envelope: unknown, key: Uint8Array): Record<string, unknown> {
  const record: unknown = JSON.parse(_decBlob(envelope, key));
  if (typeof record !== 'object' || record === null) throw new Error('there is no record in it');
  return record as Record<string, unknown>;
}

/** A time limit of `ms` for each MiB begun: a slow line that moves gets a large body through, and a dead one still ends. */
export function perMib({ length }: { length: number }, ms: number): number {
  return Math.ceil(length / MIB) * ms;
}
