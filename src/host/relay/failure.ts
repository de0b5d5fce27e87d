import type { Failure } from '../../shared/result';
import { inWords } from '../core/failures';
import { NOT_OPEN } from '../core/machine-key';
import type { Binding } from './binding';

/** Answers what `act` answers; what it throws becomes a sentence that a parent can act on. */
export async function answering<T>(
  binding: Pick<Binding, 'ready'>,
  act: () => Promise<T>,
): Promise<T | Failure> {
  try {
    await binding.ready();
    return await act();
  } catch (error) {
    return failureOf(error);
  }
}

export function failureOf(error: unknown): Failure {
  const text = error instanceof Error ? inWords(error) : String(error);
  return { ok: false, error: text === 'VAULT_LOCKED' ? NOT_OPEN.locked : text };
}

/** Why this computer isn't linked: a family whose keystore is closed has nothing to turn on. */
export function notLinked(binding: Pick<Binding, 'trouble'>, otherwise: string): Failure {
  const trouble = binding.trouble();
  return { ok: false, error: trouble ? NOT_OPEN[trouble] : otherwise };
}
