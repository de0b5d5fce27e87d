import { AccountLeft, type MediaContext } from '../relay/media/context';
import { listMedia } from '../relay/media/publish';

/** The keys of what the relay holds whole; null when that can't be told now, and then all counts as still to upload. */
export async function listedMedia({ ask }: Pick<MediaContext, 'ask'>): Promise<ReadonlySet<string> | null> {
  try {
    const answer = await listMedia(ask);
    return answer.ok ? new Set(answer.eventIds) : null;
  } catch (error) {
    if (error instanceof AccountLeft) throw error;
    return null;
  }
}
