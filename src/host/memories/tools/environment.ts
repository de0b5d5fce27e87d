// The one reader of the numbers that the environment may set for a run, to try it with small ones.

export type Env = Readonly<Record<string, string | undefined>>;

/** `KINHAVEN_SNAP_<name>` as a number, or `fallback` when it's unset, no number or not accepted. */
export function envNumber(
  env: Env,
  name: string,
  fallback: number,
  accepts: (value: number) => boolean,
): number {
  const value = numberIn(env[variable(name)]);
  return value !== null && accepts(value) ? value : fallback;
}

/** Several, with commas between; the accepted ones in their order, or `fallback` when there are none. */
export function envNumbers(
  env: Env,
  name: string,
  fallback: readonly number[],
  accepts: (value: number) => boolean,
): readonly number[] {
  const written = env[variable(name)];
  if (!written) return fallback;
  const values = written.split(',').map(numberIn);
  const accepted = values.filter((value): value is number => value !== null && accepts(value));
  return accepted.length > 0 ? accepted : fallback;
}

/** Off only when it is exactly "0". */
export function envSwitch(env: Env, name: string): boolean {
  return env[variable(name)] !== '0';
}

export const aboveZero = (value: number): boolean => value > 0;
export const zeroOrMore = (value: number): boolean => value >= 0;

function variable(name: string): string {
  return `KINHAVEN_SNAP_${name}`;
}

/** An empty text is 0. */
function numberIn(written: string | undefined): number | null {
  if (written === undefined) return null;
  const value = Number(written);
  return Number.isFinite(value) ? value : null;
}
