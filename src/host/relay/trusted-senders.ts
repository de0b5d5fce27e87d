// The family's list of trusted senders. The relay filters the family's mail by it and keeps it; nothing of it lies here.

import type { relaySenders } from '../../shared/bridge/relay-senders';
import type { Handlers } from '../../shared/bridge/table';
import type { Binding } from './binding';

export function senderChannels(binding: Binding): Handlers<typeof relaySenders> {
  async function ask(method: 'GET' | 'POST', body?: object) {
    try {
      const answer = await binding.ask(`${method} /v1/email/allowlist`, { body, limit: 15_000 });
      const { allow } = answer.json<{ allow: string[] }>();
      return answer.ok && Array.isArray(allow) ? { allow } : null;
    } catch {
      return null;
    }
  }
  return {
    'relay:allowlist': () => ask('GET'),
    'relay:allowlist-set': (allow) => ask('POST', { allow }),
  };
}
