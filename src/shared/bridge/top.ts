import type { Result } from '../result';
import { area, event, request } from './table';

/** The methods that stand on `kinhaven` itself. */
export interface TopLevel {
  /** A stored picture whole, for a canvas or a page that leaves this computer. */
  imageDataUrl(filePath: string): Promise<Result<{ dataUrl: string }>>;
  onProtocolLink(callback: (link: string) => void): void;
}

export const top = area<TopLevel>()({
  imageDataUrl: request('image:data-url', (filePath: string) => [{ filePath }]),
  onProtocolLink: event('app:link'),
});
