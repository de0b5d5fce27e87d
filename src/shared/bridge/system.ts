import type { Leaving } from '../leaving';
import { area, request } from './table';

export interface SystemArea {
  info(): Promise<{
    /** "darwin", "win32" or "linux". */
    platform: string;
    arch: string;
    totalMemoryGB: number;
    freeMemoryGB: number;
    homeDir: string;
    /** Everything that the family keeps on this computer. */
    dataDir: string;
    appVersion: string;
  }>;
  /** Hands an `https`, `mailto` or `sms` address to the system; rejects any other, and one that nothing opens. */
  openUrl(url: Leaving<string>): Promise<void>;
}

export const system = area<SystemArea>()({
  info: request('system:info'),
  openUrl: request('shell:open'),
});
