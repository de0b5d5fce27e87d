// What the name of a download tells: which service it comes from, and which ZIPs are parts of one export.

import type { ImportService } from './bridge/import-data';

const NAMES: readonly [ImportService, RegExp][] = [
  ['google', /takeout/i],
  ['snapchat', /snapchat|^mydata|my_data|memories/i],
  ['instagram', /instagram|^ig[-_]/i],
  ['facebook', /facebook|^fb[-_]/i],
  ['icloud', /icloud|apple.*data|photos.*part/is],
];

/** Which service a download of that name comes from. */
export function _guessImportSource(name: string): ImportService | null {
  const [service] = NAMES.find(([, pattern]) => pattern.test(name)) ?? [null];
  return service;
}

/** A day or an id: no other export has the same one. */
const OWN = /\d{4}-\d\d-\d\d|\d{6}/;

/**
 * The name that all parts of an export have in common, and the numbers behind it: which part it is, and perhaps of how many.
 * A day at the end is no such number, nor is that of a second download. Null for what comes from no service.
 */
export function partOf(name: string): { whole: string; numbers: number[] } | null {
  if (!_guessImportSource(name)) return null;
  const title = name.toLowerCase().replace(/\.zip$/, '');
  const first = title.replace(/ ?\(\d+\)$/, '');
  // Without an id two of one name may well be two exports.
  const part = OWN.test(first) ? first : title;
  const whole = part.replace(/(?<!\d{4}-\d\d)[-_ ]\d{1,3}(?: of \d{1,3})?$/, '');
  return { whole, numbers: (part.slice(whole.length).match(/\d+/g) ?? []).map(Number) };
}

/** The name of the export that a ZIP or folder is of, where no other export bears it; else blank. */
export function exportNamed(name: string): string {
  const whole = partOf(name)?.whole ?? '';
  return OWN.test(whole) ? whole : '';
}
