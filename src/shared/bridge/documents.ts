import type { Result } from '../result';
import { area, request } from './table';

/** An attachment: its bytes, or where the mailbox check has put it. The bytes win. */
export interface AttachedDocument {
  buffer?: Uint8Array | readonly number[];
  path?: string;
  name?: string;
  mimeType?: string;
}

/** Part of the page's `photos` area, beside the archive's own methods. */
export interface DocumentsArea {
  /** The text is empty when the document has no words or can't be read. */
  extractDocText(document: AttachedDocument): Promise<Result<{ text: string }>>;
  /** With the system's default program. */
  openAttachmentPath(path: string): Promise<Result>;
}

export const documents = area<DocumentsArea>()({
  extractDocText: request('doc:extract-text'),
  openAttachmentPath: request('attachment:open-path', (path: string) => [{ path }]),
});
