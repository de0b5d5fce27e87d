import type { Result } from '../result';
import { area, event, request } from './table';

export type ArchiveProgress =
  | { phase: 'start'; total: number }
  | { phase: 'progress' | 'done'; total: number; done?: number; copied: number; skipped: number };

/** The family's photo folder, whose photos come into the archive. */
export interface ArchiveArea {
  /** Takes in what is new in the folder that the family chose. */
  indexFolder(
    folder: string,
  ): Promise<Result<{ total: number; copied: number; skipped: number; archived: number }>>;
  /** `linked`: those of them that still lie in the photo folder only. */
  count(): Promise<Result<{ count: number; linked?: number }>>;
  /** The newest photos first. */
  list(options?: { limit?: number }): Promise<Result<{ photos: { path: string; ts: number }[] }>>;
  onProgress(callback: (progress: ArchiveProgress) => void): void;
}

export const archive = area<ArchiveArea>()({
  indexFolder: request('archive:index-folder', (folder: string): [{ folder: string; batchCap?: number }] => [
    { folder },
  ]),
  count: request('archive:count'),
  list: request('archive:list', (options: { limit?: number } = {}) => [options]),
  onProgress: event('archive:progress'),
});
