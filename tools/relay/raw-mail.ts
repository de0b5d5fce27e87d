// Takes a mail apart as a relay does before it hands it to the family: any `.eml` file will do.
//
//   await relay.receive({ ...(await readMail(await readFile('excursion.eml'))), trusted: true });
import { parseMessage, senderOf } from '../../src/host/email/message';
import type { IncomingMail } from './mail';

/** Pictures within the text travel in it up to so many characters; larger ones are only attached. */
const INLINE_MAX = 1_000_000;

export async function readMail(raw: Buffer): Promise<IncomingMail> {
  const mail = await parseMessage(raw, { skipHtmlToText: true, maxInlinedImagesSize: INLINE_MAX });
  const { name, address } = senderOf(mail);
  const { subject = '', text = '', html, messageId = '', inReplyTo } = mail;
  return {
    from: address,
    name,
    subject,
    text,
    html: html || '',
    messageId,
    isReply: Boolean(inReplyTo) && /^\s*re\s*:/i.test(subject),
    attachments: mail.attachments.map(({ filename = '', contentType, content }) => ({
      name: filename,
      type: contentType,
      bytes: content,
    })),
  };
}
