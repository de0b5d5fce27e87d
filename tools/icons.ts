// Draws the app's icons into `assets`, from the wordmark's ring and dot. After a change:
// npx esbuild tools/icons.ts --bundle --platform=node --format=esm --packages=external --outfile=dist/tools/icons.js
// node dist/tools/icons.js
import { writeFileSync } from 'node:fs';
import sharp from 'sharp';

const gold = '#d8b97a';
const ground = '#0a0b0c';

/** `solid` is a tile in the app's colours; else only the sign stands, for a menu bar that colours it itself. */
function draw(size: number, { solid }: { solid: boolean }): Promise<Buffer> {
  const ink = solid ? gold : '#000';
  const [ring, width, dot] = solid ? [9.5, 2, 3.4] : [12, 2.6, 4.4];
  const tile = solid ? `<rect width="32" height="32" rx="7" fill="${ground}"/>` : '';
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 32 32" width="${size}" height="${size}">${tile}
    <circle cx="16" cy="16" r="${ring}" fill="none" stroke="${ink}" stroke-width="${width}"/>
    <circle cx="16" cy="16" r="${dot}" fill="${ink}"/></svg>`;
  return sharp(Buffer.from(svg)).png({ compressionLevel: 9 }).toBuffer();
}

/** A Windows icon: a list of pictures in the oldest form, which every program reads. */
async function iconFile(sizes: number[]): Promise<Buffer> {
  const pictures = await Promise.all(sizes.map(bitmap));
  const head = Buffer.alloc(6 + 16 * sizes.length);
  head.writeUInt16LE(1, 2);
  head.writeUInt16LE(sizes.length, 4);
  let at = head.length;
  sizes.forEach((size, number) => {
    const entry = 6 + 16 * number;
    const { length } = pictures[number]!;
    head.writeUInt8(size, entry);
    head.writeUInt8(size, entry + 1);
    head.writeUInt16LE(1, entry + 4);
    head.writeUInt16LE(32, entry + 6);
    head.writeUInt32LE(length, entry + 8);
    head.writeUInt32LE(at, entry + 12);
    at += length;
  });
  return Buffer.concat([head, ...pictures]);
}

/** Blue, green, red and alpha from the lowest row up, then an empty mask. */
async function bitmap(size: number): Promise<Buffer> {
  const points = await sharp(await draw(size, { solid: true }))
    .flip()
    .raw()
    .toBuffer();
  for (let at = 0; at < points.length; at += 4) points.subarray(at, at + 3).reverse();
  const head = Buffer.alloc(40);
  head.writeUInt32LE(40, 0);
  head.writeInt32LE(size, 4);
  head.writeInt32LE(size * 2, 8);
  head.writeUInt16LE(1, 12);
  head.writeUInt16LE(32, 14);
  return Buffer.concat([head, points, Buffer.alloc(Math.ceil(size / 32) * 4 * size)]);
}

writeFileSync('assets/icon.png', await draw(512, { solid: true }));
writeFileSync('assets/trayTemplate.png', await draw(16, { solid: false }));
writeFileSync('assets/trayTemplate@2x.png', await draw(32, { solid: false }));
writeFileSync('assets/tray.ico', await iconFile([16, 20, 24, 32, 40, 48]));
