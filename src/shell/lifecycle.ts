// Quitting, and what the system tells the app about its own life.

import type { Shell } from './index';

type Lifecycle = Pick<
  Shell,
  'onActivate' | 'onSessionEnding' | 'onQuitBegin' | 'onAllWindowsClosed' | 'quit'
>;

export interface WindowLife {
  /** Called with each window that opens; the answer tells that it has closed. */
  readonly opened: (close: () => Promise<void>) => () => void;
  /** Called when the system says that the log-on ends. */
  readonly sessionEnds: () => void;
  /** Called when a person starts the running app once more. */
  readonly activated: () => void;
  readonly isQuitting: () => boolean;
}

export function createLifecycle(exit: () => void = () => process.exit(0)): Lifecycle & WindowLife {
  const quitBegin: (() => void)[] = [];
  const allClosed: (() => void)[] = [];
  const sessionEnding: (() => void)[] = [];
  const activate: (() => void)[] = [];
  const windows = new Set<() => Promise<void>>();
  let quitting = false;

  return {
    onActivate: (callback) => void activate.push(callback),
    activated: () => activate.forEach((callback) => callback()),
    isQuitting: () => quitting,
    onSessionEnding: (callback) => void sessionEnding.push(callback),
    sessionEnds: () => sessionEnding.forEach((callback) => callback()),
    onQuitBegin: (callback) => void quitBegin.push(callback),
    onAllWindowsClosed: (callback) => void allClosed.push(callback),
    quit() {
      if (quitting) return;
      quitting = true;
      for (const callback of quitBegin)
        try {
          callback();
        } catch (error) {
          // Whatever fails to tidy up, the app still ends.
          console.error(error);
        }
      void Promise.allSettled([...windows].map((close) => close())).then(exit);
    },
    opened(close) {
      windows.add(close);
      return () => {
        if (windows.delete(close) && windows.size === 0 && !quitting)
          for (const callback of allClosed) callback();
      };
    },
  };
}
