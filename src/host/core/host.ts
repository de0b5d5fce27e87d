import type { Emit } from '../../shared/bridge/index';
import type { Settings } from '../../shared/settings';
import type { Shell } from '../../shell/index';

/** What every host feature is given: where it runs and what it may call. A feature takes the fields it needs. */
export interface Host {
  /** `<user data>/kinhaven-data`: everything that the family keeps. */
  readonly dataDir: string;
  /** The folder above it: the window's profile and small files of this one computer. */
  readonly userDataDir: string;
  /** "darwin", "win32", "linux": a value, so that each system's rules can be tried on any other. */
  readonly platform: NodeJS.Platform;
  readonly version: string;
  readonly settings: Settings;
  readonly shell: Shell;
  readonly now: () => number;
  /** One line into the error log; never fails. */
  readonly log: (kind: string, detail: unknown) => void;
  /** Sends an event to the page; lost when there is none. */
  readonly emit: Emit;
}

/** How the host's own texts name this computer. */
export function hostWord(platform: NodeJS.Platform): 'PC' | 'Mac' | 'computer' {
  return platform === 'win32' ? 'PC' : platform === 'darwin' ? 'Mac' : 'computer';
}
