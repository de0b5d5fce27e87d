import { nameOfCarried } from '../../shared/document/carried';

/**
 * A stored path as one below the data folder. Records restored from another computer still name its folders: only what
 * follows the data folder counts.
 */
export function relKey(path: string): string {
  // These have the same name in every data folder, whatever that is called.
  const carried = nameOfCarried(path);
  if (carried) return `archive/carried/${carried}`;
  return path.replaceAll('\\', '/').split('kinhaven-data/').at(-1)!.replace(/^\/+/, '');
}
