/** Answers a function that may be called many times in a row: the work is done once, right after all of them. */
export function onceABurst(work: () => unknown): () => void {
  let isDue = false;
  return () => {
    if (isDue) return;
    isDue = true;
    queueMicrotask(() => {
      isDue = false;
      work();
    });
  };
}
