// What of a record enters a census: names of fields, numbers, flags and lengths, never a text.

import { isRecord, type Fields } from '../ops-reducer/foreign';

/** Stands in every row for the id that it is listed under, and never enters its fingerprint. */
export const KEY = '__id__';

/**
 * Fields that the family's computer and its phones are declared to store differently, each with its reason. To add
 * one here is the only way to silence a difference.
 */
export const HOST_SHAPE = new Map([
  ['_role', 'stamped by the relay for each device: who wrote an op, not what the family has'],
  ['kidName', "the phone keeps the child's name on the moment, the computer looks it up"],
  ['html', 'the phone drops the page of a newsletter that it stores'],
  ['thumb', 'laid over a moment while the phone shows it'],
  ['nl', 'the phone works it out from fields that are compared'],
  ['lastUsed', 'a sender rule may be used between two censuses'],
  ['hitCount', 'so may it be counted'],
]);

/** A file's path on the computer is a flag on the phone: only whether there is anything counts. */
const PRESENCE_ONLY = new Set(['photo', 'video', 'poster', 'photoData', 'origPhoto', 'attText']);

const SEPARATOR = '\u0001';
const MISSING = '∅';

export function fingerprintRow(row: Fields): string {
  const parts = Object.keys(row)
    .filter((field) => field !== KEY && !HOST_SHAPE.has(field))
    .toSorted()
    .map((field) => `${field}=${reduce(field, row[field], 1)};`);
  return _fp(parts);
}

/** FNV-1a over UTF-16 units, 8 hexadecimal digits. */
export function _fp(parts: string[]): string {
  const text = parts.join(SEPARATOR);
  let hash = 0x811c9dc5;
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 16777619);
  return (hash >>> 0).toString(16).padStart(8, '0');
}

function reduce(field: string, value: unknown, depth: number): string {
  if (PRESENCE_ONLY.has(field)) return value ? '1' : '0';
  if (value === null || value === undefined) return MISSING;
  if (typeof value === 'number' || typeof value === 'boolean') return String(value);
  if (typeof value === 'string') return `#${trimmedLength(value)}`;
  if (Array.isArray(value)) return `[${value.length}]`;
  if (!isRecord(value)) return '?';
  const fields = Object.keys(value);
  if (depth === 0) return `{${fields.length}}`;
  return `{${fields
    .toSorted()
    .map((name) => `${name}=${reduce(name, value[name], depth - 1)}`)
    .join()}}`;
}

function trimmedLength(text: string): number {
  let start = 0;
  let end = text.length;
  while (start < end && isBlank(text, start)) start++;
  while (end > start && isBlank(text, end - 1)) end--;
  return end - start;
}

/** `\s` lacks one of the characters that count as white space. */
function isBlank(text: string, at: number): boolean {
  return /[\s\u0085]/.test(text.charAt(at));
}
