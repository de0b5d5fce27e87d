// Takes a message apart as it came over the wire, also one that was put together wrongly.

import { isUtf8 } from 'node:buffer';
import type { EmailAddress, ParsedMail, SimpleParserOptions, StructuredHeader } from 'mailparser';

/** Longer markup isn't turned into text: some of it takes seconds, in which the whole app stands still. */
const MARKUP_MAX = 2_000_000;
const LOOSE_MAX = 100_000;

export async function parseMessage(raw: Buffer, options?: SimpleParserOptions): Promise<ParsedMail> {
  const { simpleParser } = await import('mailparser');
  const source = withNamedLetters(raw);
  const mail = await simpleParser(source, {
    maxHtmlLengthToParse: MARKUP_MAX,
    checksumAlgo: false,
    defaultInlineEmbedded: true,
    ...options,
  });
  if (mail.text || mail.html) return mail;
  // Some programs call their text no more than "text".
  const unnamed = mail.attachments.findIndex(
    ({ contentType, filename }) => contentType === 'text' && !filename,
  );
  if (unnamed >= 0) mail.text = mail.attachments.splice(unnamed, 1)[0]!.content.toString();
  else if (!mail.attachments.length && !hasParts(mail, source)) mail.text = looseText(source);
  return mail;
}

/** What stands between 0x80 and 0x9F in mail from Windows. Node's own decoder leaves them as they are. */
const SIGNS = '€ ‚ƒ„…†‡ˆ‰Š‹Œ Ž  ‘’“”•–—˜™š›œ žŸ';
const OTHER_LETTERS = /charset\s*=\s*["']?(?!utf-?8|us-ascii|(?:x-)?unknown)\w/i;
const RAW_FILE = /^content-transfer-encoding:\s*binary/im;

/** Old programs send the letters of Western Europe without saying so. Read as anything else, each is a question mark. */
function withNamedLetters(source: Buffer): Buffer {
  if (isUtf8(source)) return source;
  const text = source.toString('latin1');
  if (OTHER_LETTERS.test(text) || RAW_FILE.test(text)) return source;
  return Buffer.from(text.replace(/[\u0080-\u009f]/g, (sign) => SIGNS[sign.charCodeAt(0) - 0x80]!));
}

/** The first of its senders; a group has no address of its own. */
export function senderOf({ from }: Pick<ParsedMail, 'from'>): { name: string; address: string } {
  const [first] = (from?.value ?? []).flatMap((each): EmailAddress[] => each.group ?? [each]);
  return { name: first?.name ?? '', address: first?.address?.trim().toLowerCase() ?? '' };
}

/** Then it is simply empty. */
function hasParts({ headers }: ParsedMail, source: Buffer): boolean {
  const type = headers.get('content-type') as StructuredHeader | undefined;
  const mark = type?.params.boundary;
  return Boolean(mark) && source.includes(`--${mark}`);
}

/** All that follows the headers, for when the parts that they announce aren't there. */
function looseText(source: Buffer): string {
  return source
    .toString('utf8', 0, LOOSE_MAX)
    .replace(/^(?:From .*\r?\n)?(?:(?:[!-9;-~]+:|[ \t]).*(?:\r?\n|$))*/, '')
    .trim();
}
