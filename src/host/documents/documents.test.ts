import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fakeShell } from '../../shell/fake';
import { _isDocAttachment, createDocuments, type DocumentOptions } from './documents';
import { docx, endlessPdf, pdfOf } from './testing/letters';

let dir: string;
let attachmentsDir: string;
const warn = vi.fn<(words: string) => void>();
const shell = fakeShell({
  openPath: () => Promise.resolve(''),
  htmlToPdf: (html) => Promise.resolve(pdfOf([html])),
});

beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'kh-documents-'));
  attachmentsDir = join(dir, 'pending');
  mkdirSync(attachmentsDir);
  warn.mockClear();
});
afterEach(() => rmSync(dir, { recursive: true, force: true }));

const open = (options: DocumentOptions = {}) =>
  createDocuments(
    { platform: 'linux', now: Date.now, log: () => undefined, shell },
    { attachmentsDir },
    { warn, ...options },
  );

const calendar = (...titles: string[]) =>
  [
    'BEGIN:VCALENDAR',
    ...titles.flatMap((title, i) => [
      'BEGIN:VEVENT',
      `UID:${i}`,
      'DTSTART;VALUE=DATE:20260601',
      `SUMMARY:${title}`,
      'END:VEVENT',
    ]),
    'END:VCALENDAR',
  ].join('\r\n');

test('the letters of schools and clubs give their text', async () => {
  const word = `<?xml version="1.0"?>\r\n<w:document><w:body><w:p><w:r><w:t>Dear
parents, </w:t><w:tab/><w:t>a &amp;lt; b &#233;</w:t></w:r></w:p><w:p/><w:p/><w:p w:x="1"><w:r><w:t>Bring:  </w:t><w:br w:type="page"/><w:t>hat</w:t></w:r></w:p></w:body></w:document>`;
  const wordText = 'Dear\nparents, \ta &lt; b &#233;\n\nBring:\nhat';
  const cell = (...lines: string[]) =>
    `<w:tc><w:tcPr/>${lines.map((line) => `<w:p><w:t>${line}</w:t></w:p>`).join('')}</w:tc>`;
  const table = `<w:tr>${cell('Sports day')}${cell('5 June')}</w:tr><w:tr>${cell('News', 'Bring a hat')}${cell('Eggs<w:br/>Flour')}${cell('8 June')}</w:tr>`;
  const corrected = `<w:p><w:t>Friday </w:t><w:del><w:delText xml:space="preserve">5</w:delText></w:del><w:t>12</w:t><w:instrText> PAGE </w:instrText><w:t> February</w:t></w:p>`;
  const letters: [name: string, type: string, bytes: string | Buffer, text: string][] = [
    ['note', 'application/pdf', pdfOf(['Excursion   ', 'Friday 5 June']), 'Excursion\nFriday 5 June'],
    ['a.DOCX', '', docx(word), wordText],
    ['a.docx', '', docx(word, { stored: true, streamed: true, comment: 'PK, with love' }), wordText],
    ['a.docx', '', docx(word, { name: 'word/header1.xml' }), ''],
    ['a.docx', '', docx(table), 'Sports day | 5 June\nNews\nBring a hat\nEggs\nFlour\n8 June'],
    ['a.docx', '', docx(corrected), 'Friday 12 February'],
    ['a.docx', '', 'no archive', ''],
    ['a.docx', '', docx(word).subarray(0, -40), ''],
    ['a.ics', '', calendar('Sports day', 'Concert'), '[Calendar file] 2 events\nSports day\nConcert'],
    ['a.txt', 'Text/Calendar', 'hello', "[Calendar file] 0 events · 1 we couldn't read"],
    ['a.txt', '', '\ufeffCafé at 9', 'Café at 9'],
    ['a', 'text/csv; charset=utf-8', 'x'.repeat(100_001), 'x'.repeat(100_000)],
    ['a.rtf', '', String.raw`{\rtf1\ansi Hello\par World}`, 'Hello\nWorld'],
    ['a.rtf', '', '{5 June\\cell \n\\pard{\n9\\endash 11am\\tab Hat}}', '5 June | 9–11am\tHat'],
    ['a.rtf', '', "{\\li-24 Caf\\'e9\\par\r\n\r\n\r\nat \\'E9}", "Caf \n\nat \\'E9"],
    ['a.doc', 'application/msword', pdfOf(['Old']), ''],
    ['scan.jpg', 'application/pdf', pdfOf(['A picture by its name']), ''],
  ];
  const { channels } = open();
  for (const [name, mimeType, bytes, text] of letters)
    expect([
      name,
      await channels['doc:extract-text']({ buffer: Buffer.from(bytes), name, mimeType }),
    ]).toEqual([name, { ok: true, text }]);
  expect(warn).not.toHaveBeenCalled();

  const many = Array.from({ length: 14 }, (_, i) => `Lesson ${i + 1}`);
  const summary = await open()._extractDocText(Buffer.from(calendar(...many)), '', 'a.ics');
  expect(summary).toBe(['[Calendar file] 14 events', ...many.slice(0, 12)].join('\n'));
});

/** Their size makes them hostile, and slow to make on a busy computer. */
const LARGE = { timeout: 180_000 };

test('a hostile document gives no text, and the app goes on', LARGE, async () => {
  const documents = open();
  const impatient = open({ pdfLimits: { time: 1500, broken: 'too much' } });
  const bomb = docx(Buffer.alloc(65 * 1024 ** 2, '<w:p>'));
  expect([
    await documents._extractDocText(bomb, '', 'bomb.docx'),
    await impatient._extractDocText(endlessPdf(60_000_000), '', 'endless.pdf'),
    await documents._extractDocText(bomb, '', 'wrong.pdf'),
  ]).toEqual(['', '', '']);
  expect(warn.mock.calls.map(([words]) => words)).toEqual([
    expect.stringMatching(/^bomb\.docx could not be read: /),
    'endless.pdf could not be read: too much',
    expect.stringMatching(/^wrong\.pdf could not be read: .*PDF/),
  ]);
  // Read carelessly, each of these takes time that grows with the square of its length.
  for (const part of ['<', ' ', '<w:tab ', '\n ']) {
    const long = docx(`<w:p>Hi</w:p>${part.repeat(300_000)}.`);
    expect(await documents._extractDocText(long, '', 'long.docx')).toMatch(/^Hi/);
  }
});

test('only what the mailbox check has put aside is read or opened by its path', async () => {
  const { channels } = open();
  const letter = join(attachmentsDir, '123-letter.txt');
  writeFileSync(letter, 'Hello');
  writeFileSync(join(dir, 'x.txt'), 'secret');
  expect(await channels['doc:extract-text']({ path: letter, name: 'letter.txt' })).toEqual({
    ok: true,
    text: 'Hello',
  });
  expect(await channels['doc:extract-text']({ name: 'letter.txt' })).toEqual({
    ok: false,
    error: 'missing buffer or path',
  });
  const refused = { ok: false, error: 'path outside pending dir' };
  for (const path of [`${attachmentsDir}/../x.txt`, `${attachmentsDir}-not/x.txt`]) {
    expect(await channels['doc:extract-text']({ path, name: 'x.txt' })).toEqual(refused);
    expect(await channels['attachment:open-path']({ path })).toEqual(refused);
  }

  expect(await channels['attachment:open-path']({ path: letter })).toEqual({ ok: true });
  expect(
    await channels['attachment:open-path']({ path: join(attachmentsDir, '123-setup.exe') }),
  ).toMatchObject({
    ok: false,
  });
  expect(shell.calls).toEqual([['openPath', letter]]);
});

test('which attachments count as documents', () => {
  const documents = [
    ['application/pdf', ''],
    ['application/vnd.openxmlformats-officedocument.spreadsheetml.sheet', 'a'],
    ['', 'Letter.DOC'],
    ['application/octet-stream', 'term.ifb'],
  ] as const;
  expect(documents.filter(([type, name]) => !_isDocAttachment(type, name))).toEqual([]);
  expect([_isDocAttachment('image/png', 'a.png'), _isDocAttachment('', 'pdf')]).toEqual([false, false]);
});

test('pages print to a PDF, and a PDF gives its text, pages and title', async () => {
  const { channels } = open();
  const outputPath = join(dir, 'new', 'june.pdf');
  expect(await channels['pdf:generate']({ html: 'June', outputPath })).toEqual({
    ok: true,
    filePath: outputPath,
  });
  const read = { ok: true, text: 'June', pages: 1, info: expect.objectContaining({ Title: 'Excursion' }) };
  expect(await channels['pdf:read']({ filePath: outputPath })).toEqual(read);
  expect(await channels['pdf:read-buffer']({ buffer: [...readFileSync(outputPath)] })).toEqual(read);
  expect(await channels['pdf:read-buffer']({ buffer: [] })).toEqual({ ok: false, error: 'Missing buffer' });
  expect(await channels['pdf:generate']({ html: 'June' })).toEqual({
    ok: true,
    dataUrl: `data:application/pdf;base64,${pdfOf(['June']).toString('base64')}`,
  });
});
