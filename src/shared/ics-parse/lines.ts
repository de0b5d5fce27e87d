// The text layer of a calendar file: folded lines, content lines, escaped texts.

/** One property: `DTSTART;TZID=Europe/Paris:20260925T160000`. */
export interface ContentLine {
  name: string;
  params: Params;
  value: string;
}

/** Names are upper case, so none of them can be a member that every object has. */
export type Params = Readonly<Record<string, string>>;

/** The text with one kind of line break and every folded line joined again. */
export function unfold(text: string | null | undefined): string {
  return [...unfoldedLines(text ?? '')].join('\n');
}

/**
 * The lines one by one, without copying a whole large file: a line goes on where its break is followed by a blank or tab,
 * and only that one character goes with the break.
 */
export function* unfoldedLines(text: string): Generator<string> {
  const source = hasLoneReturn(text) ? text.replace(/\r\n?/g, '\n') : text;
  let start = source.startsWith('\uFEFF') ? 1 : 0;
  let folded = '';
  while (start <= source.length) {
    const newline = source.indexOf('\n', start);
    const next = newline < 0 ? source.length + 1 : newline + 1;
    const end = source.charCodeAt(next - 2) === RETURN && next - 2 >= start ? next - 2 : next - 1;
    const line = source.slice(start, end);
    const first = source.charCodeAt(next);
    const goesOn = first === BLANK || first === TAB;
    if (goesOn) folded += line;
    else {
      yield folded ? folded + line : line;
      folded = '';
    }
    start = goesOn ? next + 1 : next;
  }
}

/** A line without a colon outside quotes, or without a name, is no content line. */
export function splitLine(line: string): ContentLine | null {
  const colon = indexOutsideQuotes(line, COLON, 0, line.length);
  if (colon < 0) return null;
  const value = line.slice(colon + 1);
  let end = indexOutsideQuotes(line, SEMICOLON, 0, colon);
  const name = line
    .slice(0, end < 0 ? colon : end)
    .trim()
    .toUpperCase();
  if (!name) return null;
  const params: Record<string, string> = {};
  while (end >= 0) {
    const start = end + 1;
    end = indexOutsideQuotes(line, SEMICOLON, start, colon);
    addParam(params, line.slice(start, end < 0 ? colon : end));
  }
  return { name, params, value };
}

/** One pass from left to right, so that an escaped backslash before an "n" never becomes a line break. */
export function unescapeText(value: string): string {
  if (!value.includes('\\')) return value;
  return value.replace(/\\([^])/g, (_, escaped: string) =>
    escaped === 'n' || escaped === 'N' ? '\n' : escaped,
  );
}

/** Cuts a text to a length in UTF-16 units, never through a character. */
export function clip(text: string, length: number): string {
  return text.length > length ? `${firstPart(text, length)}…` : text;
}

export function firstPart(text: string, length: number): string {
  const splits = text.length > length && /[\uD800-\uDBFF]/.test(text.charAt(length - 1));
  return text.slice(0, splits ? length - 1 : length);
}

const TAB = 9;
const RETURN = 13;
const BLANK = 32;
const COLON = 58;
const SEMICOLON = 59;
const QUOTE = 34;

function hasLoneReturn(text: string): boolean {
  for (let at = text.indexOf('\r'); at >= 0; at = text.indexOf('\r', at + 1)) {
    if (text.charCodeAt(at + 1) !== 10) return true;
  }
  return false;
}

function indexOutsideQuotes(text: string, wanted: number, start: number, end: number): number {
  let quoted = false;
  for (let index = start; index < end; index++) {
    const code = text.charCodeAt(index);
    if (code === QUOTE) quoted = !quoted;
    else if (code === wanted && !quoted) return index;
  }
  return -1;
}

function addParam(params: Record<string, string>, piece: string): void {
  const equals = piece.indexOf('=');
  const name = (equals < 0 ? piece : piece.slice(0, equals)).trim().toUpperCase();
  const value = equals < 0 ? '' : piece.slice(equals + 1).trim();
  const quoted = value.length >= 2 && value.startsWith('"') && value.endsWith('"');
  params[name] = quoted ? value.slice(1, -1) : value;
}
