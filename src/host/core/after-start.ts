/** What begins once the window is open. Nothing waits for it, and no failure of it stops the app. */
export interface AfterStart {
  /** `onFailure` stands before the message that a failure prints: "[ws] open skipped:". */
  readonly add: (onFailure: string, begin: () => unknown) => void;
  run(): void;
}

export function createAfterStart(): AfterStart {
  const steps: [onFailure: string, begin: () => unknown][] = [];
  const attempt = async (onFailure: string, begin: () => unknown): Promise<void> => {
    try {
      await begin();
    } catch (error) {
      console.error(onFailure, error instanceof Error ? error.message : String(error));
    }
  };
  return {
    add: (onFailure, begin) => void steps.push([onFailure, begin]),
    run() {
      for (const step of steps) void attempt(...step);
    },
  };
}
