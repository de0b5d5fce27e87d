import type { Result } from '../result';
import { area, request } from './table';

export interface PdfText {
  text: string;
  pages: number;
  /** What the file says about itself: its title, author, program … */
  info: Record<string, unknown>;
}

export interface PrintRequest {
  /** A whole page; its pictures stand inside it as data URLs. */
  html: string;
  /** Where the PDF goes; without it the answer carries it. */
  outputPath?: string;
  /** Margins in millimetres. A4 upright with the usual margins where nothing else is said. */
  options?: {
    landscape?: boolean;
    margin?: { top: number; right: number; bottom: number; left: number };
  };
}

export interface PdfArea {
  generate(page: PrintRequest): Promise<Result<{ filePath?: string; dataUrl?: string }>>;
  read(file: { filePath: string }): Promise<Result<PdfText>>;
  readBuffer(buffer: Uint8Array | readonly number[]): Promise<Result<PdfText>>;
}

export const pdf = area<PdfArea>()({
  generate: request('pdf:generate'),
  read: request('pdf:read'),
  readBuffer: request('pdf:read-buffer', (buffer: Uint8Array | readonly number[]) => [{ buffer }]),
});
