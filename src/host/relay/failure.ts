import type { Failure } from '../../shared/result';
import { inWords } from '../core/failures';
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
  const locked = 'This computer’s keychain is locked. Unlock it and try again.';
  return { ok: false, error: text === 'VAULT_LOCKED' ? locked : text };
}
