// A clip that came in a Snapchat chat is exported as several files: itself, what lay over it, and a small preview. Their ids
// differ; what they share is their folder, their day and the second in which they were packed.

import { statSync } from 'node:fs';
import type { WalkedMedia } from './import-pairing';
import { snapFile } from './snap-files';

export interface ChatSet<Media> {
  media: Media[];
  overlays: Media[];
  thumbnails: Media[];
}

/** Parts what came in chats from the other files of a folder. */
export function chatSets<Media extends WalkedMedia>(
  folder: readonly Media[],
): { sets: ChatSet<Media>[]; others: Media[] } {
  const sets = new Map<string, ChatSet<Media>>();
  const others: Media[] = [];
  for (const item of folder) {
    const file = snapFile(item.full);
    if (!file?.chatRole) {
      others.push(item);
      continue;
    }
    const packed = statSync(item.full, { throwIfNoEntry: false })?.mtimeMs ?? 0;
    const key = `${file.day} ${Math.floor(packed / 1000)}`;
    const set = sets.get(key) ?? { media: [], overlays: [], thumbnails: [] };
    sets.set(key, set);
    if (file.chatRole === 'media') set.media.push(item);
    if (file.chatRole === 'overlay') set.overlays.push(item);
    if (file.chatRole === 'thumbnail') set.thumbnails.push(item);
  }
  return { sets: [...sets.values()], others };
}
