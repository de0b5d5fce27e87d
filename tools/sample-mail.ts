// The mail that waits for the sample family at the relay, with the papers and pictures attached to it.

import type { InboxItem } from '../src/shared/document';
import { samplePhoto, type Scene } from './sample-photos';
import type { IncomingMail } from './relay/mail';
import { mails } from './sample-mail-texts';

/**
 * Builds the mails side by side; Promise.all returns them in inbox order whichever pictures finish
 * first. The stranger's mail comes last, with just a sender, name and subject.
 */
export async function sampleMail(inbox: readonly InboxItem[]): Promise<IncomingMail[]> {
  const trusted = inbox.map(async (item, i): Promise<IncomingMail> => {
    const {
      from = '',
      fromName = '',
      subject = '',
      text = '',
      html = '',
      date = '',
      messageId,
      isReply,
    } = item;
    // Item i takes its attachments from entry i of the mail texts, so the inbox must keep their
    // order.
    const names = mails[i]?.attached ?? [];
    return {
      from,
      name: fromName,
      subject,
      text,
      html,
      messageId,
      isReply,
      receivedAt: Date.parse(date),
      trusted: true,
      attachments: await Promise.all(names.map((name) => attachment(name, subject, text))),
    };
  });
  const stranger = { from: 'deals@toy-bargains.example', name: 'Toy Bargains', subject: 'Ends TONIGHT!' };
  return [...(await Promise.all(trusted)), stranger];
}

/** A picture is named after what it shows; any other paper says what the mail says. */
async function attachment(name: string, subject: string, text: string) {
  // The cast checks nothing: the word before .jpg has to be a key of scenes, as in sea.jpg.
  const scene = /^(\w+)\.jpg$/.exec(name)?.[1] as Scene | undefined;
  if (scene)
    return { name, type: 'image/jpeg', bytes: await samplePhoto(scene, 90, { width: 1200, height: 900 }) };
  const type = name.endsWith('.pdf') ? 'application/pdf' : 'application/octet-stream';
  return { name, type, bytes: pdf(subject, text) };
}

/** One page of plain text. */
function pdf(title: string, text: string): Buffer {
  // Wraps at spaces after at most 86 characters. An empty line matches nothing, and [''] keeps it
  // as a gap.
  const lines = text.split('\n').flatMap((line) => line.match(/.{1,86}(?:\s|$)/g) ?? ['']);
  const page = [
    `BT /F2 20 Tf 64 760 Td (${inPdf(title)}) Tj ET`,
    'BT /F1 11 Tf 16 TL 64 720 Td',
    ...lines.map((line) => `(${inPdf(line.trimEnd())}) Tj T*`),
    'ET',
  ].join('\n');
  const font = (name: string) => `<</Type/Font/Subtype/Type1/BaseFont/${name}/Encoding/WinAnsiEncoding>>`;
  // Position sets the number: entry 0 becomes object 1, so moving one breaks references such as 6
  // 0 R.
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Resources<</Font<</F1 4 0 R/F2 5 0 R>>>>/Contents 6 0 R>>',
    font('Helvetica'),
    font('Helvetica-Bold'),
    `<</Length ${page.length}>>stream\n${page}\nendstream`,
  ];
  let file = '%PDF-1.4\n';
  // Notes where an object starts before adding it. The header is 9 bytes, so the first entry reads
  // 0000000009.
  const places = objects.map((object, i) => {
    const at = file.length;
    file += `${i + 1} 0 obj\n${object}\nendobj\n`;
    return `${String(at).padStart(10, '0')} 00000 n \n`;
  });
  const table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${places.join('')}`;
  const end = `trailer<</Size ${objects.length + 1}/Root 1 0 R>>\nstartxref\n${file.length}\n%%EOF\n`;
  // latin1 writes one byte per character, which keeps the counted lengths true as byte offsets.
  return Buffer.from(file + table + end, 'latin1');
}

/**
 * An unpaired bracket would end the string early, hence the backslashes.
 */
function inPdf(words: string): string {
  return words
    .replace(/[\\()]/g, '\\$&')
    .replaceAll('’', '\x92')
    .replaceAll('–', '\x96');
}
