// A desktop for unit tests: it writes down what it is asked, answers what the test has set, and lets the test play the
// person and the system.

import type { MainWindow, MainWindowOptions, Plain, Shell } from './index';

export interface FakeShell extends Shell {
  /** What was asked, in order: the member's name and its arguments. */
  readonly calls: [name: string, ...args: unknown[]][];
  /** The main windows that were opened, the latest last. */
  readonly windows: FakeWindow[];
  /** Plays a notice of the system: `tell('onPowerChange', 'sleep')`. */
  readonly tell: (notice: Notice, ...payload: unknown[]) => void;
}

export interface FakeWindow {
  readonly options: MainWindowOptions;
  /** What was sent to the page. */
  readonly emitted: [channel: string, value: Plain][];
  visible: boolean;
  loading: boolean;
}

export type Notice =
  | 'onActivate'
  | 'onSessionEnding'
  | 'onQuitBegin'
  | 'onAllWindowsClosed'
  | 'onPowerChange';

export type Answers = {
  [M in keyof Shell]?: M extends 'clipboard' | 'keystore' | 'power' ? Partial<Shell[M]> : Shell[M];
};

/** `fakeShell({ ask: async () => 1, keystore: { get: async () => null } })`; a call without an answer fails. */
export function fakeShell(answers: Answers = {}): FakeShell {
  const calls: FakeShell['calls'] = [];
  const windows: FakeWindow[] = [];
  const listeners: [Notice, (...payload: unknown[]) => void][] = [];
  const tell: FakeShell['tell'] = (notice, ...payload) => {
    for (const [name, listener] of listeners) if (name === notice) listener(...payload);
  };
  const listen = (notice: Notice) => (listener: (...payload: never[]) => void) =>
    void listeners.push([notice, listener as (...payload: unknown[]) => void]);

  const own: Answers = {
    userDataDir: '/nowhere',
    packaged: false,
    development: false,
    onActivate: listen('onActivate'),
    onSessionEnding: listen('onSessionEnding'),
    onQuitBegin: listen('onQuitBegin'),
    onAllWindowsClosed: listen('onAllWindowsClosed'),
    quit: () => tell('onQuitBegin'),
    mayQuit: () => Promise.resolve(true),
    openMainWindow(options) {
      const window: FakeWindow = { options, emitted: [], visible: true, loading: true };
      windows.push(window);
      return Promise.resolve(handleOf(window));
    },
  };
  const groups = {
    clipboard: recording('clipboard.', { ...answers.clipboard }, calls),
    keystore: recording('keystore.', { ...answers.keystore }, calls),
    power: recording('power.', { onChange: listen('onPowerChange'), ...answers.power }, calls),
  };
  const shell = recording('', { ...own, ...answers, ...groups }, calls);
  return Object.assign(Object.create(shell) as FakeShell, { calls, windows, tell });
}

function handleOf(window: FakeWindow): MainWindow {
  const show = (visible: boolean) => () => {
    window.visible = visible;
    return Promise.resolve();
  };
  return {
    emit: (channel, value) => void window.emitted.push([channel, value]),
    show: show(true),
    hide: show(false),
    isVisible: () => window.visible,
    isLoading: () => window.loading,
    openDevTools: () => Promise.resolve(),
    mayClose: () => Promise.resolve(true),
    ask: ({ cancel }) => Promise.resolve(cancel),
    close: () => Promise.resolve(window.options.onGone()),
  };
}

/** Notes each call of a member; what is no function is handed out as it is. */
function recording(group: string, answers: Record<string, unknown>, calls: FakeShell['calls']): object {
  return new Proxy(answers, {
    get(_, name) {
      // Whoever awaits the whole object asks for this one.
      if (typeof name === 'symbol' || name === 'then') return undefined;
      const answer = answers[name];
      if (answer !== undefined && typeof answer !== 'function') return answer;
      return (...args: unknown[]) => {
        calls.push([group + name, ...args]);
        if (!answer) throw new Error(`The test has no answer for ${group}${name}`);
        return (answer as (...args: unknown[]) => unknown)(...args);
      };
    },
  });
}
