import type { Result } from '../result';
import { area, request } from './table';

/** Files and folders within the workspace folder; every other path is refused. Paths in answers are absolute. */
export interface FsArea {
  read(file: { filePath: string }): Promise<Result<{ content: string }>>;
  write(file: { filePath: string; content: string | Uint8Array }): Promise<Result<{ filePath: string }>>;
  mkdir(folder: { dirPath: string }): Promise<Result<{ dirPath: string }>>;
  list(folder: {
    dirPath: string;
  }): Promise<Result<{ entries: { name: string; isDir: boolean; path: string }[] }>>;
  /** A file, or a folder with everything below it. */
  delete(target: { filePath: string }): Promise<Result>;
}

export const fs = area<FsArea>()({
  read: request('fs:read'),
  write: request('fs:write'),
  mkdir: request('fs:mkdir'),
  list: request('fs:list'),
  delete: request('fs:delete'),
});
