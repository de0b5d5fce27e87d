import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { testArchive } from '../archive/test-archive';
import { createImportIndex } from './import-index';

function open() {
  const { host, log, remove } = testArchive();
  onTestFinished(remove);
  const file = join(host.dataDir, 'import-index.json');
  return { ...createImportIndex(host), dataDir: host.dataDir, file, log };
}
const entry = (dest: string) => ({ dest, origName: 'a.jpg', caption: null, eventId: 'e' });

test.each([['["aa","bb"]'], ['{"hashes":["aa","bb"]}'], ['{"v":2,"hashes":{"aa":null,"bb":null}}']])(
  'imports of earlier versions stay known: %s',
  (text) => {
    const { file, _loadImportIndex, _saveImportIndex } = open();
    writeFileSync(file, text);
    const { index } = _loadImportIndex();
    index.set('cc', entry('/a.jpg'));
    _saveImportIndex(index);
    expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({
      v: 2,
      hashes: { aa: null, bb: null, cc: entry('/a.jpg') },
    });
  },
);

test('an index that can’t be read is set aside, and nothing takes its place before', () => {
  const { dataDir, file, log, _loadImportIndex, _saveImportIndex } = open();
  expect(_loadImportIndex()).toEqual({ index: new Map() });
  writeFileSync(file, 'torn');
  expect(_loadImportIndex()).toEqual({ index: new Map(), lost: true });
  expect(readdirSync(dataDir)).toEqual([expect.stringMatching(/^import-index\.json\.bad-\d+$/)]);

  // A folder with something in it stands where it would be moved to.
  writeFileSync(file, 'torn');
  const [aside] = readdirSync(dataDir).filter((name) => name.includes('.bad-'));
  rmSync(join(dataDir, aside!));
  mkdirSync(join(dataDir, aside!, 'x'), { recursive: true });
  expect(_loadImportIndex()).toMatchObject({ lost: true });
  _saveImportIndex(new Map());
  expect(readFileSync(file, 'utf8')).toBe('torn');
  expect(log.length).toBeGreaterThan(1);
  rmSync(join(dataDir, aside!), { recursive: true });
  _saveImportIndex(new Map());
  expect(readFileSync(file, 'utf8')).toBe('{"v":2,"hashes":{}}');
});

test('what was noted is known while its file is there, until the index is settled', async () => {
  const { dataDir, noted, note, settle, _saveImportIndex } = open();
  const [there, gone] = [join(dataDir, 'there.jpg'), join(dataDir, 'gone.jpg')];
  writeFileSync(there, '');
  note('aa', entry(there));
  writeFileSync(join(dataDir, 'import-index.log'), '\n["bb",{"dest":"th', { flag: 'a' });
  note('cc', entry(gone));
  note('dd', entry(there));
  _saveImportIndex(new Map());
  expect([...noted()]).toEqual([
    ['aa', entry(there)],
    ['dd', entry(there)],
  ]);
  await settle(new Map());
  expect([...noted()]).toEqual([]);
});
