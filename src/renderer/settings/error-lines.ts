// The end of the error log as it may leave this computer: what went wrong and where in the app's code, without the family's
// names, files, folders and addresses. What can't be told apart from them goes too.

const HEAD = /^\[[\dTZ:.-]{20,}\] (?:[\w-]+: )?/;
const FRAME = /^\s+at (?:([\w$.<>[\] ]+) \()?.*?((?:[\w.-]+\.[cm]?[jt]s|node:[\w/]+)(?::\d+)+)\)?$/;
/** Words of the app's own by which support finds the failure. */
const OWN =
  /(The record "\w+"|[\w-]+\.json\.unreadable-\d+|\((?:reading|setting) '[\w$]+'\)|\b(?:main|preload|guards|index)\.js(?::\d+)*)/;

/** A name may hold almost any sign: what is in quotes goes up to the last ones of the line, and a path to the line's end. */
const QUOTED = /(^|[\s([{=:,>])["'`“‘](?:.*["'`”’](?=$|[\s)\]}.,;:!?])|.*$)/;
const PATH = /(^|[^\w.:/\\<])(?:file:|~?\/(?!v1\/[\w/-]+(?:\s|$))(?=[^\s/])|[a-z]:[\\/]|\\\\).*$/i;
const FILE = /.*\.[a-z][a-z\d]{1,4}(?![\w(/-]|\.\w| is )/i;
const ADDRESSES: readonly RegExp[] = [
  /(?<=getaddrinfo \w+ )\S+/g,
  /\b(?:https?|wss?|mailto|sms|tel|data|blob|kinhaven):\S+/gi,
  /[^\s<>()[\],;:]+@[^\s<>()[\],;:]+/g,
  /(?<![\w.])\d{1,3}(?:\.\d{1,3}){3}(?![\w.])/g,
  /(?<![\w:])(?:[\da-f]{0,4}:){2,7}:?[\da-f]{1,4}(?![\w:])/gi,
];
/** `mail.marlow.example`, but not the `a.b` of "a.b is not a function". */
const SERVER = /(?<![\w./-])[a-z\d-]+(?:\.[a-z\d-]+)*\.[a-z]{2,}(?![\w(/-]|\.\w| is )/g;
/** Who uses the computer. */
const USER = /[\\/](?:Users|home|media)[\\/]([^\\/\s"':]+)/gi;

const NOBODY = new Set(['the', 'family', 'our', 'and']);
/** What stands further back in a line says little, and takes long to look through. */
const LONGEST = 600;

/** `names`: those of the family and of everybody it knows. */
export function errorLinesOf(log: string, names: readonly (string | undefined)[]): string {
  const users = Array.from(log.matchAll(USER), ([, user]) => user);
  const known = anyWordOf([...names, ...users]);
  const lines = log.split('\n');
  // The log is cut at a length, and of half a line nobody can tell what it held.
  if (!HEAD.test(lines[0]!)) lines.shift();
  return lines.map((line) => withoutNames(line.slice(0, LONGEST)).replace(known, '<name>')).join('\n');
}

function withoutNames(line: string): string {
  const [isFrame, caller, place] = FRAME.exec(line) ?? [];
  if (isFrame) return `    at ${caller ? `${caller} (${place})` : place}`;
  const head = HEAD.exec(line)?.[0] ?? '';
  const parts = line.slice(head.length).split(OWN);
  return head + parts.map((part, i) => (i % 2 ? part : withoutForeign(part))).join('');
}

function withoutForeign(text: string): string {
  const short = text.replace(QUOTED, '$1"…"').replace(PATH, '$1…/');
  return ADDRESSES.reduce((rest, address) => rest.replace(address, '<address>'), short)
    .split(/(: | — |; )/)
    .map((phrase) => phrase.replace(FILE, '<file>'))
    .join('')
    .replace(SERVER, '<address>');
}

function anyWordOf(names: readonly (string | undefined)[]): RegExp {
  const words = names.flatMap((name) => name?.toLowerCase().match(/\p{L}[\p{L}\p{M}\d]+/gu) ?? []);
  const known = [...new Set(words)].filter((word) => !NOBODY.has(word));
  // Without any, it finds nothing.
  return new RegExp(`(?<![\\p{L}\\d])(?:${known.join('|') || '(?!)'})(?![\\p{L}\\d])`, 'giu');
}
