// What the app asks of a desktop. The host sees the desktop only through this interface; tests give it a fake.

/** All that crosses between page and host. */
export type Plain =
  | null
  | boolean
  | number
  | string
  | Uint8Array
  | Plain[]
  | { [k: string]: Plain | undefined };

/**
 * An answer that stands in a file: the page gets the file, and the host doesn't read it. `read` gives the value when the
 * page finds that it can't.
 */
export class Written {
  constructor(
    readonly file: string,
    readonly read: () => unknown,
    /**
     * A picture's type, as in `image/png`: the answer is `{ ok: true, dataUrl }`. With `bytes` it is the file itself. Any other
     * file holds it as JSON.
     */
    readonly type = '',
  ) {}
}

export interface Shell {
  readonly userDataDir: string;
  readonly packaged: boolean;
  readonly development: boolean;

  /** False when another copy runs with the same user data; it then gets this process's command line. */
  claimSingleInstance(onSecond: (argv: string[]) => void): Promise<boolean>;
  /** From now on the system opens links of that scheme with `command` and the link behind it. */
  registerUrlScheme(scheme: string, command: string[]): Promise<void>;
  /** A person wants the running app back: it was started once more. */
  onActivate(callback: () => void): void;
  /** The person logs off or the computer ends (Windows). */
  onSessionEnding(callback: () => void): void;
  /** Called in order, before any window is asked to close. */
  onQuitBegin(callback: () => void): void;
  onAllWindowsClosed(callback: () => void): void;
  quit(): void;
  /** Whether nothing is lost when the app quits now; a parent is asked where something would be. */
  mayQuit(): Promise<boolean>;
  /** Once this process has ended the app starts afresh, or `command` in its place. */
  relaunchAfterExit(command?: string[]): void;

  openMainWindow(options: MainWindowOptions): Promise<MainWindow>;
  openSiteWindow(options: SiteWindowOptions): Promise<SiteWindow>;
  createTray(options: TrayOptions): Promise<Tray>;
  /** Settles once the notice shows. */
  notify(options: NoticeOptions): Promise<void>;

  /** An empty list when the person chose nothing. `accept` holds extensions with their dot. */
  pickFiles(options: { accept?: string[]; multiple?: boolean }): Promise<string[]>;
  /** `message` says what the folder is for; where the system shows one line only, a `title` goes before it. */
  pickFolder(message?: string, title?: string): Promise<string | null>;
  /** One file or one folder. `files` names the kinds of file that can be chosen, on a button. */
  pickFileOrFolder(options: { message: string; files: string; accept: string[] }): Promise<string | null>;
  pickSavePath(options: {
    defaultPath: string;
    filter: { name: string; ext: string };
  }): Promise<string | null>;
  /**
   * A box of the system's own, for what must be said when there is no window. It closes by itself with `until`, and never
   * fails.
   */
  alert(message: string, detail?: string, until?: AbortSignal): Promise<void>;
  /** A question that the window's page shows; answers the number of the button that was pressed. */
  ask(question: Question): Promise<number>;

  htmlToPdf(html: string, options: PdfOptions): Promise<Uint8Array>;
  htmlToPng(
    html: string,
    options: { width: number; minHeight: number; maxHeight: number },
  ): Promise<Uint8Array>;

  openExternal(url: string): Promise<void>;
  /** With the system's default program. An empty text, or why the system could not open it. */
  openPath(path: string): Promise<string>;
  /** Opens the file manager with the file or folder selected. */
  showInFolder(path: string): Promise<void>;
  /** Where this person keeps downloads, documents and what lies on the desktop; null for a folder that they haven't. */
  userFolders(): Promise<{ downloads: string | null; documents: string | null; desktop: string | null }>;
  readonly clipboard: {
    readText(): Promise<string>;
    writeText(text: string): Promise<void>;
    readImage(): Promise<Uint8Array | null>;
  };
  readonly power: {
    /** False also when the system can't tell. */
    isOnBattery(): Promise<boolean>;
    /** Keeps the computer from falling asleep until the answer is called; "display" keeps the screen lit as well. */
    keepAwake(what: 'computer' | 'display'): () => void;
    onChange(callback: (change: PowerChange) => void): void;
  };
  readonly keystore: {
    available(): Promise<boolean>;
    /** Both may ask a parent for a password, and reject with `QuestionClosed` once they have closed that question. */
    /** `asking` hears at once where the answer waits for a parent, as far as the system tells. */
    get(name: string, asking?: () => void): Promise<string | null>;
    set(name: string, value: string): Promise<void>;
    /** The question may come again: the parent has pressed something that needs it. */
    askAgain(): void;
  };
}

export interface Question {
  title?: string;
  message: string;
  detail?: string;
  buttons: string[];
  default: number;
  cancel: number;
}

/** The parent was asked for the password of the system's keystore, and gave none. */
export class QuestionClosed extends Error {}

export interface MainWindowOptions {
  /** The address of the app's own page. */
  page: string;
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  bridge: {
    /** What the page knows from its first moment. */
    values: Record<string, Plain>;
    script: string;
    handle: (channel: string, args: Plain[]) => Promise<Plain | Written>;
  };
  onConsole: (level: string, text: string, source: string, line: number) => void;
  /** What the page can't put into the error log itself: that it crashed, and what failed in its own script. */
  onFailure: (what: string) => void;
  /** The window is never opened; the host may open the address outside the app. */
  onNewWindow: (url: string) => void;
  /** An expression of the page that answers false while it must stay: asked before a person's close or reload goes through. */
  mayClose: string;
  /** A function of the page that shows a question and answers the number of a button. */
  ask: string;
  /** Asked before a person's close goes through; null lets every close through that the page doesn't hold up. */
  onCloseRequest: (() => 'close' | 'hide') | null;
  onLoaded: () => void;
  onGone: () => void;
}

export interface MainWindow {
  emit: (channel: string, value: Plain) => void;
  show(): Promise<void>;
  hide(): Promise<void>;
  isVisible(): boolean;
  /** True until the page and its scripts have loaded, and again while it reloads. */
  isLoading(): boolean;
  openDevTools(): Promise<void>;
  readonly mayClose: () => Promise<boolean>;
  readonly ask: Shell['ask'];
  /** Takes what the page has sent, then ends the window. */
  readonly close: () => Promise<void>;
}

export interface SiteWindowOptions {
  /** Where the site's sign-in is kept; null keeps it in memory. */
  storageDir: string | null;
  width: number;
  height: number;
  title: string;
  url: string;
  allowNavigation: (
    url: string,
    kind: 'navigation' | 'redirect' | 'new-window',
    topFrame: boolean,
  ) => boolean;
  /** Told of a download that has already been cancelled. */
  onDownload: (download: { url: string; chain: string[]; name: string; mime: string; total: number }) => void;
  onTopResponse: (url: string, status: number) => void;
  onLoad: () => void;
  onClosed: () => void;
}

export interface SiteWindow {
  url(): string;
  run(script: string): Promise<unknown>;
  click(x: number, y: number): Promise<void>;
  load(url: string): void;
  show(): void;
  /** Settles once nothing of the window runs any more, and its storage can be deleted. */
  close(): Promise<void>;
  /** With the window's sign-in; also once it has closed, if that is stored. */
  request(
    url: string,
    options: { range?: number; signal?: AbortSignal },
  ): Promise<{
    status: number;
    headers: Record<string, string>;
    body: AsyncIterable<Uint8Array>;
    abort(): void;
    finalUrl: string | null;
    hops: number;
  }>;
  /** Requests that follow go without the sign-in of a closed window. */
  forgetSignIn(): void;
}

export interface TrayOptions {
  icon: string;
  tooltip: string;
  menu: ({ label: string; run: () => void } | 'separator')[];
  onDoubleClick: () => void;
}

export interface Tray {
  /** Shows a balloon where the system has one. */
  balloon(title: string, body: string): void;
}

export interface NoticeOptions {
  title: string;
  body: string;
  urgency?: 'low' | 'normal' | 'critical';
  onClick: () => void;
}

/** Some systems don't announce that they fall asleep, only that they are awake again. */
export type PowerChange = 'sleep' | 'wake' | 'battery' | 'mains';

/** Millimetres; A4 with the background printed where nothing else is said. */
export interface PdfOptions {
  landscape?: boolean;
  margin?: { top: number; right: number; bottom: number; left: number };
}
