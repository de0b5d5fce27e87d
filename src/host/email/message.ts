// Takes a message apart as it came over the wire.

import type { EmailAddress, ParsedMail, SimpleParserOptions } from 'mailparser';

/** Longer markup isn't turned into text: some of it takes seconds, in which the whole app stands still. */
const MARKUP_MAX = 2_000_000;

export async function parseMessage(source: Buffer, options?: SimpleParserOptions): Promise<ParsedMail> {
  const { simpleParser } = await import('mailparser');
  return simpleParser(source, {
    maxHtmlLengthToParse: MARKUP_MAX,
    checksumAlgo: false,
    defaultInlineEmbedded: true,
    ...options,
  });
}

/** The first of its senders; a group has no address of its own. */
export function senderOf({ from }: Pick<ParsedMail, 'from'>): { name: string; address: string } {
  const [first] = (from?.value ?? []).flatMap((each): EmailAddress[] => each.group ?? [each]);
  return { name: first?.name ?? '', address: first?.address?.trim().toLowerCase() ?? '' };
}
