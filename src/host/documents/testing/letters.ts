// Small documents of the kinds that schools and clubs send, sound and hostile.

import { deflateRawSync, deflateSync } from 'node:zlib';

export interface ZipOptions {
  name?: string;
  stored?: boolean;
  /** Sizes stand behind the data instead of before it. */
  streamed?: boolean;
  comment?: string;
}

/** A Word document whose words are `xml`, behind another entry. */
export function docx(xml: string | Buffer, options: ZipOptions = {}): Buffer {
  const { name = 'word/document.xml', comment = '' } = options;
  const first = entry('[Content_Types].xml', Buffer.from('<Types/>'), 0, options);
  const second = entry(name, Buffer.from(xml), first.file.length, options);
  const directory = Buffer.concat([first.listed, second.listed]);
  const end = Buffer.alloc(22);
  end.writeUInt32LE(0x06054b50);
  end.writeUInt16LE(2, 10);
  end.writeUInt32LE(first.file.length + second.file.length, 16);
  end.writeUInt16LE(comment.length, 20);
  return Buffer.concat([first.file, second.file, directory, end, Buffer.from(comment)]);
}

function entry(name: string, data: Buffer, offset: number, { stored = false, streamed = false }: ZipOptions) {
  const packed = stored ? data : deflateRawSync(data);
  const local = Buffer.alloc(30);
  local.writeUInt32LE(0x04034b50);
  if (!streamed) local.writeUInt32LE(packed.length, 18);
  local.writeUInt16LE(name.length, 26);
  local.writeUInt16LE(4, 28);
  const listed = Buffer.alloc(46);
  listed.writeUInt32LE(0x02014b50);
  listed.writeUInt16LE(stored ? 0 : 8, 10);
  listed.writeUInt32LE(packed.length, 20);
  listed.writeUInt16LE(name.length, 28);
  listed.writeUInt32LE(offset, 42);
  const extra = Buffer.alloc(4);
  return {
    file: Buffer.concat([local, Buffer.from(name), extra, packed, Buffer.alloc(streamed ? 16 : 0)]),
    listed: Buffer.concat([listed, Buffer.from(name)]),
  };
}

/** A PDF of one page with a line of text for each of `lines`. */
export function pdfOf(lines: string[]): Buffer {
  const drawn = lines.map((line) => `(${line}) Tj 0 -20 Td`).join('\n');
  return pdfWith(Buffer.from(`BT /F 12 Tf 50 700 Td\n${drawn}\nET`), '');
}

/** A few kilobytes that unpack to `size` bytes of drawing. */
export function endlessPdf(size: number): Buffer {
  const drawing = deflateSync(Buffer.alloc(size, 'BT /F 9 Tf (Come) Tj ET '));
  return pdfWith(deflateSync(drawing), '/Filter [/FlateDecode /FlateDecode]');
}

function pdfWith(drawing: Buffer, filter: string): Buffer {
  const objects = `%PDF-1.4
1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj
2 0 obj <</Type /Pages /Kids [3 0 R] /Count 1>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents 4 0 R
  /Resources <</Font <</F <</Type /Font /Subtype /Type1 /BaseFont /Helvetica>>>>>>>> endobj
5 0 obj <</Title (Excursion)>> endobj
4 0 obj <</Length ${drawing.length} ${filter}>> stream
`;
  const end = '\nendstream endobj\ntrailer <</Root 1 0 R /Info 5 0 R>>\n%%EOF';
  return Buffer.concat([Buffer.from(objects), drawing, Buffer.from(end)]);
}
