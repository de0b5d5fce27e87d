// What the app asks of a desktop. The host sees the desktop only through this interface; tests give it a fake.

export type Plain =
  | null
  | boolean
  | number
  | string
  | Uint8Array
  | Plain[]
  | { [k: string]: Plain | undefined };
export interface Shell {
  readonly userDataDir: string;
  readonly packaged: boolean;
  readonly development: boolean;
  claimSingleInstance(onSecond: (argv: string[]) => void): Promise<boolean>;
  registerUrlScheme(scheme: string, command: string[]): Promise<void>;
  onLink(cb: (url: string) => void): void; // link from the system (macOS)
  onActivate(cb: () => void): void; // dock click (macOS)
  onSessionEnding(cb: () => void): void; // Windows log-off
  onQuitBegin(cb: () => void): void; // in order, before windows close
  onAllWindowsClosed(cb: () => void): void;
  quit(): void;
  relaunchAfterExit(): void;
  openMainWindow(o: MainWindowOptions): Promise<MainWindow>;
  openSiteWindow(o: SiteWindowOptions): Promise<SiteWindow>;
  createTray(o: {
    icon: string;
    tooltip: string;
    menu: ({ label: string; run(): void } | 'separator')[];
    onDoubleClick(): void;
  }): Promise<Tray>;
  notify(o: {
    title: string;
    body: string;
    urgency?: 'low' | 'normal' | 'critical';
    onClick(): void;
    onFail(e: Error): void;
  }): void;
  pickFiles(o: { accept?: string[]; multiple?: boolean }): Promise<string[]>; // [] = cancelled
  pickFolder(): Promise<string | null>;
  pickSavePath(o: { defaultPath: string; filter: { name: string; ext: string } }): Promise<string | null>;
  ask(o: {
    title?: string;
    message: string;
    detail?: string;
    buttons: string[];
    default: number;
    cancel: number;
  }): Promise<number>;
  htmlToPdf(html: string, o: PdfOptions): Promise<Uint8Array>;
  htmlToPng(html: string, o: { width: number; minHeight: number; maxHeight: number }): Promise<Uint8Array>;
  openExternal(url: string): Promise<void>;
  openPath(p: string): Promise<string>;
  showInFolder(p: string): Promise<void>;
  clipboard: {
    readText(): Promise<string>;
    writeText(t: string): Promise<void>;
    readImage(): Promise<Uint8Array | null>;
  };
  keystore: {
    available(): Promise<boolean>;
    get(name: string): Promise<string | null>;
    set(name: string, v: string): Promise<void>;
  };
}
export interface MainWindowOptions {
  page: string;
  start: string;
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  bridge: {
    values: Record<string, Plain>;
    script: string;
    handle(channel: string, args: Plain[]): Promise<Plain>;
  };
  onConsole(level: string, text: string, source: string, line: number): void;
  onNewWindow(url: string): void; // always refused; the host may open it outside
  onCloseRequest(): 'close' | 'hide';
  onLoaded(): void;
  onGone(): void;
}
export interface MainWindow {
  emit(channel: string, value: Plain): void;
  show(): Promise<void>;
  hide(): Promise<void>;
  isVisible(): boolean;
  openDevTools(): Promise<void>;
  close(): void;
}
export interface SiteWindowOptions {
  storageDir: string | null; // null = in memory
  width: number;
  height: number;
  title: string;
  url: string;
  allowNavigation(url: string, kind: 'navigation' | 'redirect' | 'new-window', topFrame: boolean): boolean;
  onDownload(d: { url: string; chain: string[]; name: string; mime: string; total: number }): void; // already cancelled
  onTopResponse(url: string, status: number): void;
  onLoad(): void;
  onClosed(): void;
}
export interface SiteWindow {
  url(): string;
  run(script: string): Promise<unknown>;
  click(x: number, y: number): Promise<void>;
  load(url: string): void;
  show(): void;
  close(): void;
  request(
    url: string,
    o: { range?: number; signal?: AbortSignal },
  ): Promise<{
    status: number;
    headers: Record<string, string>;
    body: AsyncIterable<Uint8Array>;
    abort(): void;
    finalUrl: string | null;
    hops: number;
  }>;
}

export interface Tray {
  /** Shows a balloon where the system has one. */
  balloon(title: string, body: string): void;
  close(): void;
}

/** Millimetres; A4 with the background printed where nothing else is said. */
export interface PdfOptions {
  landscape?: boolean;
  margin?: { top: number; right: number; bottom: number; left: number };
}
