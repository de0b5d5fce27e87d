import type { Result } from '../result';
import { area, request } from './table';

export interface MediaArea {
  /** How large the files are together, and which of them aren't on this computer. */
  statPaths(paths: string[]): Promise<
    Result<{
      totalBytes: number;
      present: number;
      missingCount: number;
      /** The names of a few. */
      missingSample: string[];
    }>
  >;
}

export const media = area<MediaArea>()({
  statPaths: request('media:stat-paths', (paths: string[]) => [{ paths }]),
});
