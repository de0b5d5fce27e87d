import { readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { jpegBytes, pngBytes } from '../archive/testing/media-files';
import type { OcrResult } from '../documents/ocr';
import { _tidyOverlayCaption } from './captions';
import { testImports } from './test-imports';

test.each([
  [' Gelato \r\n\n  time\t! ', 'Gelato time !'],
  ['Привет', 'Привет'],
  ['家族', '家族'],
  ['|', ''],
  ['| . —', ''],
  ['x', ''],
  [`${'a'.repeat(299)}🎂`, 'a'.repeat(299)],
])('the reading %j gives the caption %j', (text, caption) => expect(_tidyOverlayCaption(text)).toBe(caption));

test('captions that couldn’t be read are tried again, until they are known or there are none', async () => {
  const asked: string[] = [];
  let answers: Record<string, OcrResult> = {};
  const failed: OcrResult = { ok: false, text: '', reason: 'timed out' };
  const { imports, host, remove } = testImports({
    read(name) {
      asked.push(name);
      return answers[name] ?? failed;
    },
  });
  onTestFinished(remove);
  const file = join(host.dataDir, 'import-index.json');
  const folder = dirname(file);
  const names = ['a', 'b', 'c', 'd', 'photo', 'told', 'gone'];
  const hashes = Object.fromEntries(
    names.map((name) => {
      const dest = join(folder, `${name}.jpg`);
      if (name !== 'gone') writeFileSync(dest, jpegBytes());
      const isPhoto = name === 'photo';
      writeFileSync(
        join(folder, `${name}-overlay.${isPhoto ? 'jpg' : 'png'}`),
        isPhoto ? jpegBytes() : pngBytes('rgba'),
      );
      return [name, { dest, origName: '', caption: name === 'told' ? 'Known' : null, eventId: name }];
    }),
  );
  writeFileSync(file, JSON.stringify({ v: 2, hashes: { old: null, ...hashes } }));
  const reread = async () => {
    asked.length = 0;
    return imports['import:reread-captions']();
  };

  expect(await Promise.all([reread(), imports['import:reread-captions']()])).toEqual([
    { ok: true, tried: 3, captionsRead: 0, captionsUnread: 3, stoppedEarly: true },
    { ok: true, running: true },
  ]);
  answers = {
    'a-overlay.png': { ok: true, fast: false, text: 'Gelato' },
    'b-overlay.png': { ok: true, fast: false, text: '|' },
    'c-overlay.png': { ok: true, fast: true, text: '' },
  };
  expect(await reread()).toEqual({
    ok: true,
    tried: 4,
    captionsRead: 1,
    captionsUnread: 1,
    stoppedEarly: false,
    captionFilled: [{ path: join(folder, 'a.jpg'), caption: 'Gelato', captionFrom: 'ocr' }],
  });
  expect(asked).toEqual(['a', 'b', 'c', 'd'].map((name) => `${name}-overlay.png`));
  await reread();
  expect(asked).toEqual(['c-overlay.png', 'd-overlay.png']);
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({
    hashes: { old: null, a: { caption: 'Gelato' }, b: { wordless: true } },
  });
});
