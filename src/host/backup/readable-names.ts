// What a photo or a video is called where people look for it: by the day on which it was taken, with the family's own words.

import { safeStem } from '../core/win-names';

const MONTHS = 'January February March April May June July August September October November December'.split(
  ' ',
);

export interface Stamp {
  y: number;
  /** From 0. */
  m: number;
  day: string;
  date: string;
  time: string;
  secs: string;
  monthName: string;
}

/** An instant in the time of this computer. To ask the system for one costs more than all else about a name. */
export function stampParts(ms: number): Stamp {
  const at = new Date(ms);
  const two = (part: number) => String(part).padStart(2, '0');
  const [y, m, day] = [at.getFullYear(), at.getMonth(), two(at.getDate())];
  return {
    y,
    m,
    day,
    date: `${y}-${two(m + 1)}-${day}`,
    time: two(at.getHours()) + two(at.getMinutes()),
    secs: two(at.getSeconds()),
    monthName: MONTHS[m]!,
  };
}

/** "2019/2019-06 June": file managers sort it by time. */
export function datedDir({ y, date, monthName }: Stamp): string {
  return `${y}/${date.slice(0, -3)} ${monthName}`;
}

/** "2019-06-14 0855 — First swim.jpg"; `words` come from `sanitize`. */
export function humanName(at: Stamp, words: string, ext: string, { secs = false, more = '' } = {}): string {
  const extension = ext && `.${ext.replace(/^\./, '').toLowerCase()}`;
  return `${at.date} ${at.time}${secs ? at.secs : ''}${words && ` — ${words}`}${more}${extension}`;
}

/** A caption as part of a file's name. */
export function sanitize(text: string, max = 48): string {
  let name = text
    // oxlint-disable-next-line no-control-regex
    .replace(/[\u0000-\u001f\u007f]/g, ' ')
    .replace(/[\\/:*?"<>|]/g, '-')
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/^\.+/, '');
  if (name.length > max) {
    // Never through the middle of a sign.
    const start = name.slice(0, max).replace(/[\ud800-\udbff]$/, '');
    const space = start.lastIndexOf(' ');
    name = `${(space > max * 0.6 ? start.slice(0, space) : start).trim()}…`;
  }
  return safeStem(name.replace(/[.\s]+$/, ''));
}

export function extOf(path: string): string {
  return /\.[A-Za-z0-9]+$/.exec(path)?.[0] ?? '';
}
