import { expect, test } from 'vitest';
import { fakeBridge } from '../core/fake-bridge';
import { drawnTogether, undrawnWords } from './outgoing';

const jpeg = 'data:image/jpeg;base64,';
const gif = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7';
/** What the host draws of each photo; anything else is of a kind that it can't read. */
const photos: Record<string, string> = {
  [`${jpeg}Exif`]: 'drawn',
  '/beach.jpg': 'beach',
  '/large.jpg': 'A'.repeat(16_000_000),
  '/larger.jpg': 'A'.repeat(17_000_000),
};

function host(): void {
  fakeBridge({
    'photo:thumb': ({ path, max = 0 }) => {
      const drawn = photos[path];
      return drawn ? { ok: true, dataUrl: jpeg + drawn.slice(0, max * 1000) } : { ok: false, error: 'empty' };
    },
    'photos:is-there': (path) => path !== '/gone.jpg',
    'image:data-url': ({ filePath }) => ({
      ok: true,
      dataUrl: filePath === '/dance.gif' ? gif : `${jpeg}Exif`,
    }),
  });
}

test('nothing goes out as the camera has written it', async () => {
  host();
  const drawn = await drawnTogether(
    [`${jpeg}Exif`, '', gif, '', '', 'data:image/heic;base64,Exif'],
    ['', '/beach.jpg', '', '/dance.gif', '/not-really.gif', '/whale.heic'],
  );
  expect(drawn).toEqual([`${jpeg}drawn`, `${jpeg}beach`, gif, gif, '', '']);
  expect(undrawnWords(drawn)).toBe(' · 2 photos left out: this computer can’t show them');
  await expect(drawnTogether([''], ['/gone.jpg'])).rejects.toThrow('changed or deleted since');
});

test('a GIF goes as it is, without what it tells of its photo', async () => {
  host();
  const content = gif.indexOf(',') + 1;
  const bytes = atob(gif.slice(content));
  const gifWith = (parts: string, behind = '') =>
    gif.slice(0, content) + btoa(bytes.slice(0, 19) + parts + bytes.slice(19) + behind);
  // Behind the words each byte leads to the last one, wherever whoever skips them lands.
  const trailer = Array.from({ length: 256 }, (_, i) => String.fromCharCode(255 - i)).join('');
  const place = '!\xff\x0bXMP DataXMP<exif:GPSLatitude>33,51.4S</exif:GPSLatitude>\x01';
  const notes = `${place}${trailer}\0!\xfe\x04Home\0!\xff\x0bMGKIPTC0000\x04Home\0`;
  const loop = '!\xff\x0bNETSCAPE2.0\x03\x01\0\0\0';
  expect(await drawnTogether([gifWith(notes + loop, 'Home'), gif])).toEqual([gifWith(loop), gif]);
});

test('photos keep their size, and are made smaller only where all of them are too much for a mail', async () => {
  host();
  const sizes = async (...places: string[]) =>
    (await drawnTogether(['', ''], places)).map((photo) => photo.length - jpeg.length);
  expect(await sizes('/large.jpg', '/beach.jpg')).toEqual([16_000_000, 5]);
  expect(await sizes('/large.jpg', '/larger.jpg')).toEqual([1_400_000, 1_400_000]);
});
