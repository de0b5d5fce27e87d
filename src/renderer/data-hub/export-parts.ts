// The export of several ZIPs of which one came in last. One press on Send is for all of it, those ZIPs too that come in later:
// else half of the photos would wait for a parent who believes that they went.

let last = { runs: [] as readonly string[], left: [] as readonly string[], isSent: false };

/** `runId`: blank when there is nothing to send. `left`: the ZIPs still to come. Answers whether this one goes by itself. */
export function partCameIn(path: string, runId: string, left: readonly string[]): boolean {
  const isNext = last.left.includes(path);
  const before = isNext ? last.runs : [];
  last = { runs: runId ? [...before, runId] : before, left, isSent: isNext && last.isSent };
  return last.isSent;
}

export function nextPart(): string | undefined {
  return last.left[0];
}

/** The runs of all parts that came in, this one among them, and whether there are more to come. */
export function exportOf(runId: string): { parts: readonly string[]; hasMore: boolean } {
  const { runs: parts, left } = last;
  return parts.includes(runId) ? { parts, hasMore: left.length > 0 } : { parts: [runId], hasMore: false };
}

export function exportGoes(runId: string): void {
  if (last.runs.includes(runId)) last.isSent = true;
}
