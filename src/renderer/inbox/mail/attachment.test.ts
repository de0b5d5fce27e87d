import { expect, test } from 'vitest';
import { attachedTo, formatSize, isDocument, isPicture } from './attachment';
import { frameHeight, rebased } from './body';

test('sizes in words', () => {
  const sizes = [undefined, 0, 500, 1536, 2 ** 20, 2 ** 43];
  expect(sizes.map(formatSize)).toEqual(['0 B', '0 B', '500 B', '1.5 KB', '1 MB', '8192 GB']);
});

test('what an attachment is, and where it lies', () => {
  const [typed, named, photo, here] = attachedTo({
    attachments: [
      { id: 'r1', type: 'application/pdf' },
      { id: 'r2', name: 'notes.TXT', type: '' },
      { id: 'r3', name: 'a.pdf', type: 'image/png', path: '/etc/passwd' },
      { filename: 'b.jpg', contentType: 'image/jpeg', path: '/pending/b.jpg' },
    ],
  });
  expect([typed, named, photo, here].map((each) => isDocument(each!))).toEqual([true, true, false, false]);
  expect(isPicture(photo!)).toBe(true);
  expect([typed!.name, photo!.path, here]).toMatchObject([
    'attachment',
    '',
    { key: 'local-3', path: '/pending/b.jpg' },
  ]);
});

test('a picture without an address on the web gets one, and the frame grows with what it shows', () => {
  const markup = `<img src='cid:logo'><img src="data:x"><IMG SRC = "HTTPS://a"><img data-src="b">`;
  expect(rebased(markup)).toBe(markup.replace('cid:', 'https://cid:'));
  const line = '<p>Dear families,</p>';
  const layouts = [
    line,
    line.repeat(9),
    `${line.repeat(9)}<img src="a"><img src="b" width="1">`,
    line.repeat(9999),
  ];
  expect(layouts.map(frameHeight)).toEqual([140, 476, 696, 12_000]);
});
