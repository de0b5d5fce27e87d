import { expect, test } from 'vitest';
import { pairMemories, partLabel, partNumberOf, snapName } from './names';

const UUID = 'A1B2C3D4-0000-4000-8000-00000000000F';
const STEM = `2024-03-01_${UUID}`;

test('a memory’s own name tells what it is, and nothing else passes for one', () => {
  expect(snapName(`${STEM}-main.JPG`)).toEqual({
    day: '2024-03-01',
    snapId: UUID.toLowerCase(),
    role: 'main',
    ext: 'jpg',
    type: 'image',
    id: STEM,
  });
  expect(snapName(`${STEM}-overlay.png`)).toMatchObject({ role: 'overlay', type: 'image', id: STEM });
  expect(snapName(`${STEM}.mp4`)).toMatchObject({ role: 'main', type: 'video' });
  for (const other of [`${STEM}-overlay.jpg`, `${STEM}.gif`, `x${STEM}.mp4`, 'IMG_0001.JPG', ''])
    expect(snapName(other)).toBeNull();
});

test('a listing’s first main goes with its last overlay; a lone overlay is kept for another part', () => {
  const entry = (name: string, more = {}) => ({ name, isDir: false, unsafe: false, ...more });
  const main = entry(`memories/${STEM}-main.jpg`);
  const overlay = entry(`memories/more/${STEM}-overlay.PNG`);
  const orphan = entry('memories/2024-03-02_x-overlay.png');
  const found = pairMemories([
    main,
    entry(`memories/b/${STEM}.jpg`),
    entry(`memories/${STEM}-overlay.png`),
    overlay,
    orphan,
    entry(`__MACOSX/memories/${STEM}-main.jpg`),
    entry('memories/._2024-03-03_x.jpg'),
    entry('chat_media/2024-03-04_x.jpg'),
    entry('memories/../2024-03-05_x.jpg', { unsafe: true }),
  ]);
  expect(found).toEqual({
    pairs: [{ id: STEM, snapId: UUID.toLowerCase(), fileDate: '2024-03-01', main, overlay }],
    orphanOverlays: [{ id: '2024-03-02_x', entry: orphan }],
  });
});

test.each([
  ['mydata~17.zip', 'mydata~17.zip', 1],
  ['mydata~17-2 (1).zip', 'mydata~17-2.zip', 2],
  ['mydata~17-1234.ZIP', 'mydata~17-1234.ZIP', 1],
  ['notes (1).txt', 'notes (1).txt', null],
])('%s is one part, whatever a browser made of its name', (name, label, number) => {
  expect([partLabel(name), partNumberOf(name)]).toEqual([label, number]);
});
