// What is stamped further ahead than this comes from a clock that is wrong, and says nothing about what is later.

const AHEAD = 10 * 60_000;

export function isAhead(at: number): boolean {
  return at > Date.now() + AHEAD;
}
