// How long a signed download link holds, for the log: the link itself is never written down.

export interface LinkLifetime {
  /** For how many seconds the link was signed, where it says so. */
  lifeS: number | null;
  /** Until it expires; negative once it has. */
  leftS: number;
  basis: 'x-goog-expires' | 'x-amz-expires' | 'expires';
}

/** By the link's own word; null when it says nothing. */
export function linkLifetime(link: string, nowMs?: number): LinkLifetime | null {
  const said = queryOf(link);
  if (!said) return null;
  const now = Number.isFinite(nowMs) ? nowMs! : Date.now();
  for (const prefix of ['x-goog-', 'x-amz-'] as const) {
    const signed = signedAt(said.get(`${prefix}date`));
    const life = Number(said.get(`${prefix}expires`));
    if (signed !== null && life > 0)
      return {
        lifeS: Math.round(life),
        leftS: Math.round((signed - now) / 1000 + life),
        basis: `${prefix}expires`,
      };
  }
  const expires = Number(said.get('expires'));
  // A smaller number is no time but a duration, and nobody knows from when.
  if (!(expires > 1e9)) return null;
  return { lifeS: null, leftS: Math.round(expires - now / 1000), basis: 'expires' };
}

/** The first value of each name, in lower case. */
function queryOf(link: string): Map<string, string> | null {
  if (!URL.canParse(link)) return null;
  const found = new Map<string, string>();
  for (const [name, value] of new URL(link).searchParams) {
    const key = name.toLowerCase();
    if (!found.has(key)) found.set(key, value);
  }
  return found;
}

/** `20250131T101500Z` in milliseconds. */
function signedAt(written = ''): number | null {
  const [, year, month, day, hour, minute, second] =
    /^(\d{4})(\d\d)(\d\d)T(\d\d)(\d\d)(\d\d)Z$/.exec(written) ?? [];
  const time = Date.parse(`${year}-${month}-${day}T${hour}:${minute}:${second}Z`);
  return Number.isNaN(time) ? null : time;
}
