// Lets a loop sleep until something has happened.

export interface Waker {
  readonly wake: () => void;
  /** Until woken, or for this long. */
  readonly sleep: (ms: number) => Promise<void>;
}

export function createWaker(): Waker {
  let wake = () => {};
  return {
    wake: () => wake(),
    sleep: (ms) =>
      new Promise((resolve) => {
        const timer = setTimeout(resolve, ms);
        wake = () => {
          clearTimeout(timer);
          resolve();
        };
      }),
  };
}
