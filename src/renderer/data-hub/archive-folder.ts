// The family's photos as the ordinary files that they are.

import { toast } from '../core/basics';

export async function revealArchiveFolder(): Promise<void> {
  try {
    const { dataDir } = await kinhaven.system.info();
    if (!dataDir) return toast('Could not find the archive folder');
    // A new computer has no archive before the first photo.
    const refused = await kinhaven.openPath(`${dataDir}/archive`);
    if (refused && (await kinhaven.openPath(dataDir))) toast('Could not open the archive folder');
  } catch {
    toast('Could not open the archive folder');
  }
}
