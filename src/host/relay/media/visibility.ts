// Tells the relay which media the other parent may read. Only the computer that holds the family's authority may.

import type { relayMedia } from '../../../shared/bridge/relay-media';
import type { Handlers } from '../../../shared/bridge/table';
import type { Failure } from '../../../shared/result';
import type { Binding } from '../binding';
import { answering } from '../failure';
import { mediaAsk } from './context';

type Answered = 'relay:media-vis' | 'relay:media-vis-ratchet';

const LIMIT = 30_000;

export function visibilityChannels(binding: Binding): Pick<Handlers<typeof relayMedia>, Answered> {
  /** What the relay says when it agrees. */
  async function post<Fields extends object>(
    path: '/v1/media/vis' | '/v1/media/vis/ratchet',
    body: object,
  ): Promise<(Partial<Fields> & { ok: true }) | Failure> {
    const answer = await mediaAsk(binding).ask(`POST ${path}`, { body, limit: LIMIT });
    if (!answer.ok) return { ok: false, error: `HTTP ${answer.status}` };
    return { ...answer.json<Fields>(), ok: true };
  }

  function asAuthority<Answer>(act: () => Promise<Answer>): Promise<Answer | Failure> {
    return answering<Answer | Failure>(binding, async () => {
      const isAuthority = !binding._isArchiveOnly() && !binding._isCoParentDevice();
      return isAuthority ? act() : { ok: false, error: 'not the family authority' };
    });
  }

  return {
    'relay:media-vis': ({ ids, priv }) =>
      asAuthority(async () => {
        if (!binding.link() || !Array.isArray(ids) || typeof priv !== 'boolean')
          return { ok: false, error: 'bad call' };
        return post<{ restamped: number; refused: number }>('/v1/media/vis', { ids, private: priv });
      }),
    'relay:media-vis-ratchet': () => asAuthority(() => post('/v1/media/vis/ratchet', {})),
  };
}
