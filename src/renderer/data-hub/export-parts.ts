// The export of several ZIPs of which one came in last. Who has agreed that both parents see it isn't asked again for each
// ZIP, nor has to press Send for it: half of an export would wait for a parent who believes that all of it went.

let last = { runId: '', left: [] as readonly string[], isAgreed: false };

/** `left`: the ZIPs that are still to come. Answers whether this one goes to the family like the one before it. */
export function partCameIn(path: string, runId: string, left: readonly string[]): boolean {
  const isAgreed = last.isAgreed && last.left.includes(path);
  last = { runId, left, isAgreed };
  return isAgreed;
}

export function nextPart(): string | undefined {
  return last.left[0];
}

export function hasMoreParts(runId: string): boolean {
  return last.runId === runId && last.left.length > 0;
}

/** A parent read that the rest goes too, and said yes. */
export function agreeToExport(runId: string): void {
  if (last.runId === runId) last.isAgreed = true;
}
