import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { settleMoved } from './restored-paths';

test('a data folder that was copied by hand finds its own files, and names all others as before', () => {
  const home = mkdtempSync(join(tmpdir(), 'kh-moved-'));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  const dataDir = join(home, 'kinhaven-data');
  const at = (name: string) => join(dataDir, 'archive', name);
  const before = 'C:\\Users\\Zoë\\kinhaven-data\\archive\\';
  for (const name of ['sea.jpg', 'soup.jpg', 'own.jpg']) {
    mkdirSync(dirname(at(name)), { recursive: true });
    writeFileSync(at(name), name);
  }
  const write = (key: string, value: unknown) =>
    writeFileSync(join(dataDir, `${key}.json`), JSON.stringify(value));
  const read = (key: string): unknown => JSON.parse(readFileSync(join(dataDir, `${key}.json`), 'utf8'));
  // One wasn't copied, and one never lay in there.
  const others = [`${before}lost.jpg`, '/media/usb/old.jpg'].map((photo) => ({ photo }));
  write('events', [{ photo: `${before}sea.jpg` }, { photo: at('own.jpg') }, ...others]);
  write('lists', { recipes: { items: [{ photo: `${before}soup.jpg` }] } });
  settleMoved(dataDir);
  expect(read('events')).toEqual([{ photo: at('sea.jpg') }, { photo: at('own.jpg') }, ...others]);
  expect(read('lists')).toEqual({ recipes: { items: [{ photo: at('soup.jpg') }] } });

  // From then on there is nothing to do.
  const { ino } = statSync(join(dataDir, 'events.json'));
  settleMoved(dataDir);
  expect(statSync(join(dataDir, 'events.json')).ino).toBe(ino);

  // It was copied with an earlier version, and what was written since names the new place.
  const since = Array.from({ length: 2000 }, () => ({ photo: at('own.jpg') }));
  write('events', [...since, { photo: `${before}sea.jpg` }]);
  settleMoved(dataDir);
  expect(read('events')).toEqual([...since, { photo: at('sea.jpg') }]);
});
