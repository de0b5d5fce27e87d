// Takes a message apart as it came over the wire, also one that was put together wrongly.

import type { EmailAddress, ParsedMail, SimpleParserOptions, StructuredHeader } from 'mailparser';

/** Longer markup isn't turned into text: some of it takes seconds, in which the whole app stands still. */
const MARKUP_MAX = 2_000_000;
const LOOSE_MAX = 100_000;

export async function parseMessage(source: Buffer, options?: SimpleParserOptions): Promise<ParsedMail> {
  const { simpleParser } = await import('mailparser');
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
