// Letters of old mail programs, which wrote them in plain ASCII between marks. The parser leaves them as they came.

import type { ParsedMail } from 'mailparser';
import { wordsOfMail } from '../../shared/mail-text';
import { replaceBetween } from '../../shared/mail-text/markup';

/** One look spares the long messages of today all others. */
export function namesOldLetters(source: Buffer): boolean {
  return /utf-7|iso-?2022-kr|csISO2022JP|[=?"']hz\b/i.test(source.toString('latin1'));
}

/** `show` gets what was written between marks. */
type Read = (text: string, show?: (letters: string) => string) => string;

const asTheyAre = (letters: string): string => letters;
const asMarkup = (letters: string): string =>
  letters.replace(/[<>&"']/g, (sign) => `&#${sign.charCodeAt(0)};`);

const READERS: { name: string; read: Read }[] = [
  {
    name: '(?:unicode-1-1-)?utf-7',
    read: (text, show = asTheyAre) =>
      text.replace(/\+(?:-|([A-Za-z\d+/]{3,})-?)/g, (_, code?: string) => {
        if (!code) return '+';
        const bytes = Buffer.from(code, 'base64');
        return show(
          bytes
            .subarray(0, bytes.length & ~1)
            .swap16()
            .toString('utf16le'),
        );
      }),
  },
  {
    name: 'hz(?:-gb-2312)?',
    read: (text, show = asTheyAre) =>
      text.replace(/~(?:~|\{(.{0,400}?)~\})/g, (_, code?: string) =>
        code ? show(inTwoBytes(code, 'gbk')) : '~',
      ),
  },
  {
    name: 'iso-?2022-kr',
    read: (text, show = asTheyAre) =>
      replaceBetween(text.replaceAll('\u001b$)C', ''), '\u000e', '\u000f', (code) =>
        show(inTwoBytes(code, 'euc-kr')),
      ),
  },
];

function inTwoBytes(code: string, letters: string): string {
  const bytes = Buffer.from(code, 'latin1').map((byte) => (byte > 0x20 ? byte | 0x80 : byte));
  return new TextDecoder(letters).decode(bytes);
}

/** For the subject, the names of senders and those of files. */
export function withReadableHeaders(source: Buffer): Buffer {
  const text = source.toString('latin1');
  let readable = text.replace(/\bcsISO2022JP\b/gi, 'iso-2022-jp');
  for (const { name, read } of READERS)
    readable = readable.replace(
      new RegExp(`=\\?${name}\\?([bq])\\?([^?\\s]*)\\?=`, 'gi'),
      (_, how: string, word: string) => {
        const isBase64 = how.toLowerCase() === 'b';
        const written = isBase64 ? Buffer.from(word, 'base64').toString('latin1') : unquoted(word);
        return `=?utf-8?B?${Buffer.from(read(written)).toString('base64')}?=`;
      },
    );
  return readable === text ? source : Buffer.from(readable, 'latin1');
}

function unquoted(word: string): string {
  return word
    .replaceAll('_', ' ')
    .replace(/=([\dA-F]{2})/gi, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16)));
}

/** Its files may be in other letters than its words, which come first. */
const KIND_OF_WORDS = /^content-type:[ \t]*text\/(?:plain|html)\b.*(?:\n[ \t].*)*/im;

/** What stood between the marks stays text. A page that was written so from its first tag on gives way to its words. */
export function readOldLetters(mail: ParsedMail, source: Buffer): void {
  const [kind = ''] = KIND_OF_WORDS.exec(source.toString('latin1')) ?? [];
  const reader = READERS.find(({ name }) => new RegExp(`charset\\s*=\\s*["']?${name}\\b`, 'i').test(kind));
  if (!reader) return;
  const { read } = reader;
  if (mail.text) mail.text = read(mail.text);
  if (!mail.html) return;
  if (/<[a-z]/i.test(mail.html)) mail.html = read(mail.html, asMarkup);
  else {
    mail.text = wordsOfMail({ html: read(mail.html) });
    mail.html = false;
  }
}
