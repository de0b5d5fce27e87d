/** For what may fail without harm: a change that a full disk refuses goes in with the next one, a clean-up waits for the next start. */
export function quietly(act: () => unknown): void {
  try {
    act();
  } catch {
    // Whatever else went wrong is the one to tell.
  }
}
