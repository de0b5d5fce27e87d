/**
 * A stored path as one below the data folder. Records restored from another computer still name its folders: only what
 * follows the data folder counts.
 */
export function relKey(path: string): string {
  return path.replaceAll('\\', '/').split('kinhaven-data/').at(-1)!.replace(/^\/+/, '');
}
