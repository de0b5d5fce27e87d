// The end of the error log as it may leave this computer: when something went wrong, what it was, and where in the app's
// code. A line can hold anything of the family's, and no rule finds every name in it. So only what is known to be harmless
// stays, and "…" stands for the rest.

import { KNOWN_WORDS } from './known-words';

const TIME = /^\[\d{4}-\d\d-\d\dT[\d:.]+Z\] /;

/** A place in the app's own code or in what it is built with, without the folders that lead there. */
const PLACE = String.raw`(?<![\w-])(?:(?:main|index|preload|guards)\.js|node:[\w/]+|node_modules[\\/][\w@/\\.-]+)(?::\d+)+`;
const FRAME = new RegExp(
  String.raw`^\s+at (?:(?:async )?(?:new )?([\w$.<>:]+)(?: \[as [^\]]+\])? \()?.*?(${PLACE})\)?$`,
);
const ENDS_IN_PLACE = new RegExp(`${PLACE}$`);
const OWN_FILE = /(?<![^\\/])([\w-]+)\.(?:json|enc)(?:\.unreadable-\d+)?$/;

/** A number alone may be a date, a telephone or a house: it stays only beside what it counts. */
const COUNTED = String.raw`(?:HTTP|status|code|answered|done|→|part|memory|try|line) \d{1,3}(?: of \d{1,3})?|(?:position|column) \d+|\d+(?:\.\d+)? ?(?:bytes|[KMG]B|ms|s|%)`;
const PIECE = new RegExp(String.raw`([([{"'“‘]*)(${COUNTED}|\S+?)([)\]}"'”’.,:;!?]*)(?=\s|$)`, 'g');
const HARMLESS = new RegExp(String.raw`^(?:${COUNTED}|[^\p{L}\p{N}]+|ERR_[A-Z_]+)$`, 'u');
const GAPS = /…(?:[^\p{L}\p{N}]+(?:(?:a|and|at|by|for|from|in|of|on|the|to|with) )*…)+/gu;

/** What stands further back in a line says little, and takes long to look through. */
const LONGEST = 2000;

export function errorLinesOf(log: string): string {
  return log
    .split('\n')
    .map((line) => harmlessOf(line.slice(0, LONGEST)))
    .join('\n');
}

function harmlessOf(line: string): string {
  const [isFrame, caller, place] = FRAME.exec(line) ?? [];
  if (isFrame) return `    at ${caller ? `${caller} (${place})` : place}`;
  const time = TIME.exec(line)?.[0] ?? '';
  const words = line
    .slice(time.length)
    .replace(PIECE, (_, before, piece: string, after) => `${before}${wordOf(piece)}${after}`);
  return time + words.replace(GAPS, '…');
}

function wordOf(piece: string): string {
  if (KNOWN_WORDS.has(piece) || HARMLESS.test(piece)) return piece;
  const [file, name = ''] = OWN_FILE.exec(piece) ?? [];
  return (KNOWN_WORDS.has(name) && file) || (ENDS_IN_PLACE.exec(piece)?.[0] ?? '…');
}
