import type { Result } from '../result';
import { area, request } from './table';

/** What stands on `kinhaven` itself for files, notices and codes. */
export interface OpenersArea {
  /** The code of a text as a picture, 160 pixels wide. */
  qrMake(text: string): Promise<Result<{ dataUrl: string }>>;
  /**
   * Opens a folder or file of the archive, or one that a parent saved since the app started. A kind of file that could be
   * a program is shown in the file manager. Blank when it opened, else why not.
   */
  openPath(path: string): Promise<string>;
  /** Shows a file or folder in the file manager. */
  showInFolder(path: string): Promise<Result>;
  /** A click on the notice brings the window forward. */
  notify(notice: Notice): Promise<Result>;
}

export interface Notice {
  title: string;
  body?: string;
  urgency?: 'low' | 'normal' | 'critical';
}

export const openers = area<OpenersArea>()({
  qrMake: request('qr:make', (text: string) => [{ text }]),
  openPath: request('shell:open-path'),
  showInFolder: request('shell:show-in-folder'),
  notify: request('notify'),
});
