import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { fakeShell } from '../../shell/fake';
import { newsletterChannels } from './newsletter';

let dir: string;
let chosen: string | null;
let pickedPaths: Set<string>;
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'kh-newsletter-'));
  pickedPaths = new Set();
});
afterEach(() => rmSync(dir, { recursive: true, force: true }));

function open() {
  const shell = fakeShell({
    // A cloud has taken the desktop over.
    userFolders: () => Promise.resolve({ downloads: null, documents: null, desktop: '/cloud/Desktop' }),
    pickSavePath: () => Promise.resolve(chosen),
    htmlToPdf: (html) => Promise.resolve(Buffer.from(`PDF of ${html}`)),
    htmlToPng: (html) => Promise.resolve(Buffer.from(`PNG of ${html}`)),
  });
  return { shell, ask: newsletterChannels({ shell, dataDir: dir, now: () => 7 }, pickedPaths) };
}

test('a newsletter is saved where a parent chooses, as a page or as a PDF', async () => {
  const { shell, ask } = open();
  const kinds = [
    ['html', 'june.html', '<p>Größe'],
    [undefined, 'june.pdf', 'PDF of <p>Größe'],
    ['docx' as 'pdf', 'kinhaven-newsletter.pdf', 'PDF of <p>Größe'],
  ] as const;
  for (const [format, name, content] of kinds) {
    chosen = join(dir, name);
    const defaultName = name.startsWith('june') ? 'june' : undefined;
    const picked = { ok: true, filePath: chosen } as const;
    expect(await ask['newsletter:pick-place']({ defaultName, format })).toEqual(picked);
    expect(existsSync(chosen)).toBe(false);
    expect(await ask['newsletter:export']({ html: '<p>Größe', format, filePath: chosen })).toEqual(picked);
    expect(readFileSync(chosen, 'utf8')).toBe(content);
    const ext = name.slice(-4).replace('.', '');
    const defaultPath = join('/cloud/Desktop', name);
    expect(shell.calls).toContainEqual([
      'pickSavePath',
      { defaultPath, filter: { name: ext.toUpperCase(), ext } },
    ]);
  }
  expect([...pickedPaths]).toEqual(kinds.map(([, name]) => join(dir, name)));

  chosen = null;
  expect(await ask['newsletter:pick-place']({})).toEqual({ ok: false, canceled: true });
  const failed = { ok: false, error: expect.any(String) };
  const [gone, unasked] = [join(dir, 'gone', 'june.pdf'), join(dir, 'unasked.pdf')];
  chosen = gone;
  await ask['newsletter:pick-place']({});
  expect(await ask['newsletter:export']({ html: '', filePath: gone })).toEqual(failed);
  // Only where a parent has chosen.
  expect(await ask['newsletter:export']({ html: '', filePath: unasked })).toEqual(failed);
  expect(existsSync(unasked)).toBe(false);
});

test('a picture to share always lands in its folder', async () => {
  const { shell, ask } = open();
  const names = [
    ['../x', 'x-7.png'],
    ['a\\..\\..', '_-7.png'],
    [undefined, 'kinhaven-share-7.png'],
  ] as const;
  for (const [name, file] of names) {
    const filePath = join(dir, 'shares', file);
    expect(await ask['newsletter:image']({ html: 'June', name })).toEqual({ ok: true, filePath, bytes: 11 });
    expect(existsSync(filePath)).toBe(true);
  }
  expect(shell.calls[0]).toEqual(['htmlToPng', 'June', { width: 760, minHeight: 400, maxHeight: 8000 }]);
});
