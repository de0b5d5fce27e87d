// What the host and its two scripts in the window agree on.

/** Written into the start of the bridge's script, which runs in the page's own world. */
export interface PageStart<Values = unknown> {
  /** The address of the app's own page. */
  page: string;
  /** The name of the function that carries texts to the host. */
  binding: string;
  /** Shows the host that a console call came from the bridge's script. */
  token: string;
  values: Values;
}

/** The world in which the guards' script runs: beside the page, out of reach of its scripts. */
export const OWN_WORLD = 'kinhaven-guards';

/** Written into the start of that script. */
export interface GuardStart {
  binding: string;
  /** Ask before the window closes. */
  holdClose: boolean;
}

/** What the guards tell the host. */
export type GuardNote = { newWindow: string } | { visible: boolean } | ServiceNote;

/** What a service tells by itself: a change of power, or the end of a notice. */
export type ServiceNote = { onBattery: boolean } | { notice: number; clicked: boolean };

/** What the guards' script does for the host, as `services` in its own world. */
export interface PageServices {
  /** Answers the page's list of files, or null when the person chose none. */
  chooseFiles: (accept: string, multiple: boolean) => Promise<unknown>;
  isOnBattery: () => Promise<boolean>;
  showNotice: (id: number, title: string, body: string, stays: boolean) => Promise<void>;
  /** Null when it holds nothing of that kind; a picture comes as PNG in base64. */
  readClipboard: (what: 'text' | 'picture') => Promise<string | null>;
  writeClipboard: (text: string) => Promise<void>;
}
