import type { Result } from '../result';
import { area, request } from './table';

export interface ClipboardArea {
  read(): Promise<Result<{ text: string }>>;
  write(what: { text: string }): Promise<Result>;
  /** The copied picture as a PNG. */
  readImage(): Promise<Result<{ dataUrl: string }>>;
}

export const clipboard = area<ClipboardArea>()({
  read: request('clipboard:read'),
  write: request('clipboard:write'),
  readImage: request('clipboard:read-image'),
});
