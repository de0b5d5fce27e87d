// Sizes, waits and headers: how a run writes them down, and how it reads those that others wrote.

import type { CapMode } from '../../../shared/bridge/snap-run';
import { hostWord } from '../../core/host';

const UNITS: Record<string, number> = {
  gib: 1024 ** 3,
  mib: 1024 ** 2,
  kib: 1024,
  gb: 1e9,
  mb: 1e6,
  kb: 1e3,
  bytes: 1,
};

/** For the log. */
export function _srGB(bytes: number): string {
  return `${(bytes / 1e9).toFixed(2)} GB`;
}

/** "2.1 GB" in bytes; 0 for whatever is no size. */
export function _srSizeOf(text: string): number {
  const [, count, unit] = /^(\d+(?:\.\d+)?)\s*([gmk]i?b|bytes)$/i.exec(text.trim()) ?? [];
  return unit ? Math.round(Number(count) * UNITS[unit.toLowerCase()]!) : 0;
}

export function _srCoolSay(ms: number): string {
  return ms >= 60_000 ? `${oneDecimal(ms / 60_000)} min` : `${oneDecimal(ms / 1000)} s`;
}

/** How a part comes down, for the parent who watches. */
export function _srCapSay(
  platform: NodeJS.Platform,
  steadyCap: number,
  mode: CapMode | null,
  downloading: boolean,
): string {
  const host = hostWord(platform);
  if (mode !== 'full') return `slow and steady — at most ${oneDecimal(steadyCap / 1e9)} GB on this ${host}`;
  return downloading
    ? `this part fits on your ${host} — downloading it at full speed`
    : `the part is on your ${host} — sending it to your family’s cloud from here`;
}

/** The wait after the n-th failure in a row; after the last step, that one again. */
export function _srCoolFor(steps: readonly number[], n: number): number {
  return steps[Math.min(Math.max(n, 1), steps.length) - 1]!;
}

/** The wait after `tries` others: twice as long each time, up to ten minutes. */
export function laterEachTime(first: number, tries: number): number {
  return Math.min(600_000, first * 2 ** Math.min(tries, 20));
}

export type Headers = Readonly<Record<string, string | readonly string[] | undefined>>;

/** The first value of a header. */
export function _srHdr(headers: Headers | null | undefined, name: string): string | null {
  const found = headers?.[name] ?? headers?.[name.toLowerCase()];
  return (typeof found === 'string' ? found : found?.[0]) ?? null;
}

function oneDecimal(value: number): number {
  return Math.round(value * 10) / 10;
}
