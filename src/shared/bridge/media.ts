import type { Moment } from '../document';
import type { Result } from '../result';
import { area, request } from './table';

/** With the state of the edit that `photo` shows. */
export type FormerFiles = Pick<
  Moment,
  'photo' | 'video' | 'poster' | 'origPhoto' | 'attachment' | 'photoEdited' | 'photoEditedAt'
>;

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
  /** What these moments showed before the timeline was damaged, of those whose files are all still here. */
  formerFiles(ids: string[]): Promise<[id: string, files: FormerFiles][]>;
}

export const media = area<MediaArea>()({
  statPaths: request('media:stat-paths', (paths: string[]) => [{ paths }]),
  formerFiles: request('media:former-files', (ids: string[]) => [{ ids }]),
});
