// The folders that the family's phones hold, as the phone with the family's authority last published them.

import { AccountLeft, type MediaContext } from '../relay/media/context';
import { envelopeIn, unsealed } from '../relay/push-sealed';

export interface HubFolder {
  id: string;
  visibility?: unknown;
  reach?: unknown;
}

/** Empty while nothing was published; null when it can't be told now, which is neither a yes nor a no for any folder. */
export async function hubFolders(ctx: Pick<MediaContext, 'ask' | 'key'>): Promise<HubFolder[] | null> {
  try {
    const answer = await ctx.ask('GET /v1/snapshot', { limit: 30_000, patient: true });
    if (answer.status === 404) return [];
    if (!answer.ok) return null;
    const { folders } = unsealed(envelopeIn(answer.body), ctx.key);
    if (!Array.isArray(folders)) return null;
    return (folders as (HubFolder | null)[]).filter(
      (row): row is HubFolder => typeof row?.id === 'string' && row.id !== '',
    );
  } catch (error) {
    if (error instanceof AccountLeft) throw error;
    return null;
  }
}

/** Whether both parents see it, on every device. */
export function isForFamily({ visibility = 'family', reach }: HubFolder): boolean {
  return visibility === 'family' && reach !== 'local';
}
