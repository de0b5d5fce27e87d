// The end of the error log as it may leave this computer: what went wrong and where in the app's code, without the family's
// names, files, folders and addresses. What can't be told apart from them goes too.

/** What the app itself wrote: support finds the failure by it. */
const OWN =
  /(The record "\w+"|[\w-]+\.json\.unreadable-\d+|\((?:reading|setting) '[\w$]+'\)|\b(?:main|preload|guards|index)\.js(?::\d+)*)/;
const HEAD = /^\[[\dTZ:.-]+\] [\w-]+: /;
const FRAME = /^\s+at (?:([\w$.<>[\] ]+) \()?.*?((?:[\w.-]+\.[cm]?[jt]s|node:[\w/]+)(?::\d+)+)\)?$/;

/** A name can hold almost any sign, so that text in quotes goes up to the last one of the line, and a path to its end. */
const QUOTED = /(^|[\s([{=:,>])["'`“‘](?:.*["'`”’](?=$|[\s)\]}.,;:!?])|.*$)/;
const PATH = /(^|[^\w.:/\\<])(?:file:|~?\/(?!v1\/[\w/-]+(?:\s|$))(?=[^\s/])|[a-z]:[\\/]|\\\\).*$/i;
const FILE =
  /.*\.(?:jpe?g|png|gif|hei[cf]|webp|tiff?|bmp|svg|dng|mp4|m4[av]|mov|avi|webm|3gp|mkv|mts|mp3|wav|aac|pdf|docx?|odt|rtf|txt|xlsx?|csv|pptx?|html?|ics|vcf|eml|zip|json|xml)\b/i;
const ADDRESSES: readonly RegExp[] = [
  /\b(?:https?|wss?|mailto|sms|tel|data|blob|kinhaven):\S+/gi,
  /[^\s<>()[\],;:]+@[^\s<>()[\],;:]+/g,
  /(?<![\w.])\d{1,3}(?:\.\d{1,3}){3}(?![\w.])/g,
  /(?<![\w:])(?:[\da-f]{0,4}:){2,7}:?[\da-f]{1,4}(?![\w:])/gi,
  // The name of a server; a code's `a.b` is told by what follows.
  /(?<![\w./-])[a-z\d-]+(?:\.[a-z\d-]+)*\.[a-z]{2,}(?![\w(/-]|\.\w| is )/g,
];
const USER = /[\\/](?:Users|home|media)[\\/]([^\\/\s"':]+)/gi;
const NOBODY = new Set(['the', 'family', 'our', 'and']);
/** What stands further back in a line says little, and takes long to look through. */
const LONGEST = 600;

/** `names`: everybody and everything that the family has a name for. */
export function errorLinesOf(log: string, names: readonly (string | undefined)[]): string {
  const users = Array.from(log.matchAll(USER), ([, user]) => user);
  const known = wordsOf([...names, ...users]);
  const lines = log.split('\n');
  // The log is cut at a length: in the rest of a line nothing can be told by its beginning.
  if (!HEAD.test(lines[0] ?? '')) lines.shift();
  return lines
    .map((line) => plain(line.slice(0, LONGEST)))
    .map((line) => (known ? line.replace(known, '<name>') : line))
    .join('\n');
}

function plain(line: string): string {
  const frame = FRAME.exec(line);
  if (frame) return `    at ${frame[1] ? `${frame[1]} (${frame[2]})` : frame[2]}`;
  const head = HEAD.exec(line)?.[0] ?? '';
  const parts = line.slice(head.length).split(OWN);
  return head + parts.map((part, i) => (i % 2 ? part : withoutNamed(part))).join('');
}

function withoutNamed(text: string): string {
  let rest = text.replace(QUOTED, '$1"…"').replace(PATH, '$1…/');
  for (const address of ADDRESSES.slice(0, 4)) rest = rest.replace(address, '<address>');
  rest = rest
    .split(/(: | — |; )/)
    .map((phrase) => phrase.replace(FILE, '<file>'))
    .join('');
  return rest.replace(ADDRESSES[4]!, '<address>');
}

/** Finds any word of the names; null without any. */
function wordsOf(names: readonly (string | undefined)[]): RegExp | null {
  const words = names.flatMap((name) => name?.match(/\p{L}[\p{L}\p{M}\d]+/gu) ?? []);
  const told = [...new Set(words.map((word) => word.toLowerCase()))].filter((word) => !NOBODY.has(word));
  if (!told.length) return null;
  return new RegExp(`(?<![\\p{L}\\d])(?:${told.join('|')})(?![\\p{L}\\d])`, 'giu');
}
