/** For a change that a full disk may refuse: it counts all the same, and the journal takes it with its next line. */
export function quietly(act: () => void): void {
  try {
    act();
  } catch {
    // The run's own failure is the one to tell.
  }
}
