// What a test can make go wrong on the next calls.

export type Effect =
  /** Answered in place of doing it; `{ status: 200 }` on an acknowledgement makes the relay deliver again. */
  | { status: number; body?: object | string; headers?: Record<string, string> }
  /** Done, but answered so many milliseconds later; `Infinity`: never. */
  | { delay: number }
  /** The connection breaks once so many bytes of the request's body arrived; nothing is done. */
  | { cutRequestAt: number }
  /** Done, then the connection breaks after so many bytes of the answer's body; 0: nothing of the answer arrives. */
  | { cutAnswerAt: number };

export interface Switches {
  /**
   * Lets the effect happen to the next `times` calls that fit: a method and a path in which `*` stands for anything,
   * such as `PUT /v1/media/*`.
   */
  next: (calls: string, effect: Effect, times?: number) => void;
  clear(): void;
  take(method: string, path: string): Effect | undefined;
}

export function createSwitches(): Switches {
  let waiting: { pattern: RegExp; effect: Effect; left: number }[] = [];
  return {
    next(calls, effect, times = 1) {
      const parts = calls.split('*').map((part) => part.replace(/[\\^$.+?()[\]{}|]/g, '\\$&'));
      waiting.push({ pattern: new RegExp(`^${parts.join('.*')}$`), effect, left: times });
    },
    clear() {
      waiting = [];
    },
    take(method, path) {
      const found = waiting.find(({ pattern }) => pattern.test(`${method} ${path}`));
      if (found && --found.left <= 0) waiting = waiting.filter((one) => one !== found);
      return found?.effect;
    },
  };
}
