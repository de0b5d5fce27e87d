// The sample family's film: a fire in the garden at night. Each picture is coded on its own as a lossy WebP, which holds
// just what a key frame of a WebM film is, so nobody needs a video encoder.

import sharp from 'sharp';
import { samplePhoto } from './sample-photos';

export interface SampleClip {
  film: Buffer;
  /** Its first picture, as a JPEG. */
  still: Buffer;
}

const size = { width: 720, height: 450 };
const frames = 60;
const frameMs = 80;
const framesInCluster = 15;

export async function sampleClip(): Promise<SampleClip> {
  const garden = await samplePhoto('night', 7, size);
  const draw = (frame: number) => sharp(garden).composite([{ input: fire(frame / frames) }]);
  const pictures = await Promise.all(
    Array.from({ length: frames }, (_, frame) => draw(frame).webp({ quality: 62 }).toBuffer()),
  );
  return { film: film(pictures.map(keyFrameOf)), still: await draw(0).jpeg({ quality: 78 }).toBuffer() };
}

/** `at` runs from 0 to 1, and the fire looks the same at both. */
function fire(at: number): Buffer {
  const turn = at * 2 * Math.PI;
  const [x, ground] = [size.width * 0.62, size.height * 0.9];
  const tongue = (wide: number, high: number, colour: string, beat: number) => {
    const sway = Math.sin(turn * beat) * wide * 0.3;
    const top = ground - high * (1 + 0.14 * Math.sin(turn * (beat + 2) + beat));
    return `<path d="M${x - wide} ${ground}C${x - wide * 1.15} ${ground - high * 0.5} ${x + sway - wide * 0.2} ${ground - high * 0.55} ${x + sway} ${top}C${x + sway + wide * 0.25} ${ground - high * 0.55} ${x + wide * 1.15} ${ground - high * 0.45} ${x + wide} ${ground}z" fill="${colour}"/>`;
  };
  const sparks = Array.from({ length: 14 }, (_, i) => {
    const risen = (at * (1 + (i % 2)) + i / 14) % 1;
    const drift = Math.sin(turn + i * 2) * 16 + (i - 7) * 5;
    return `<circle cx="${x + drift * (0.4 + risen)}" cy="${ground - 60 - risen * 230}" r="${2.6 - risen * 1.6}" fill="#ffc46b" opacity="${1 - risen}"/>`;
  });
  const glow = 0.34 + 0.05 * Math.sin(turn * 5) + 0.03 * Math.sin(turn * 7);
  return Buffer.from(
    `<svg xmlns="http://www.w3.org/2000/svg" width="${size.width}" height="${size.height}">` +
      `<defs><radialGradient id="glow"><stop offset="0" stop-color="#ffb35c" stop-opacity="${glow}"/><stop offset="1" stop-color="#ffb35c" stop-opacity="0"/></radialGradient></defs>` +
      `<ellipse cx="${x}" cy="${ground - 30}" rx="290" ry="230" fill="url(#glow)"/>${sparks.join('')}` +
      tongue(40, 118, '#e2622e', 3) +
      tongue(28, 84, '#f39a3a', 4) +
      tongue(15, 50, '#ffe08a', 5) +
      `<path d="M${x - 58} ${ground + 9}l112 -15M${x + 58} ${ground + 9}l-112 -15" stroke="#4a2f1f" stroke-width="14" stroke-linecap="round"/></svg>`,
  );
}

/** The one chunk of a WebP that holds its picture. */
function keyFrameOf(webp: Buffer): Buffer {
  for (let at = 12; at + 8 <= webp.length;) {
    const length = webp.readUInt32LE(at + 4);
    if (webp.toString('latin1', at, at + 4) === 'VP8 ') return webp.subarray(at + 8, at + 8 + length);
    at += 8 + length + (length % 2);
  }
  throw new Error('A picture of the clip was not coded as a key frame.');
}

function film(pictures: Buffer[]): Buffer {
  const clusters: { at: number; bytes: Buffer }[] = [];
  for (let first = 0; first < pictures.length; first += framesInCluster) {
    const blocks = pictures.slice(first, first + framesInCluster).map((picture, i) => {
      const head = Buffer.from([0x81, 0, 0, 0x80]);
      head.writeInt16BE(i * frameMs, 1);
      return element(0xa3, head, picture);
    });
    const at = first * frameMs;
    clusters.push({ at, bytes: element(0x1f43b675, element(0xe7, number(at)), ...blocks) });
  }
  const length = Buffer.alloc(8);
  length.writeDoubleBE(pictures.length * frameMs);
  const maker = Buffer.from('kinhaven sample');
  const info = element(
    0x1549a966,
    element(0x2ad7b1, number(1_000_000)),
    element(0x4489, length),
    element(0x4d80, maker),
    element(0x5741, maker),
  );
  const measures = element(0xe0, element(0xb0, number(size.width)), element(0xba, number(size.height)));
  const track = [element(0xd7, number(1)), element(0x73c5, number(1)), element(0x83, number(1))];
  const tracks = element(0x1654ae6b, element(0xae, ...track, element(0x86, Buffer.from('V_VP8')), measures));
  // Where each cluster begins, so that a player can jump. All numbers have four bytes, so the table's own length is known.
  const index = (start: number): Buffer => {
    const places = clusters.map(({ at, bytes }) => {
      const place = element(0xb7, element(0xf7, number(1)), element(0xf1, number(start)));
      start += bytes.length;
      return element(0xbb, element(0xb3, number(at)), place);
    });
    return element(0x1c53bb6b, ...places);
  };
  const before = info.length + tracks.length + index(0).length;
  return Buffer.concat([
    element(0x1a45dfa3, element(0x4282, Buffer.from('webm')), element(0x4285, number(2))),
    element(0x18538067, info, tracks, index(before), ...clusters.map(({ bytes }) => bytes)),
  ]);
}

function element(id: number, ...content: Buffer[]): Buffer {
  const body = Buffer.concat(content);
  const name = Buffer.from(id.toString(16).padStart(2, '0'), 'hex');
  return Buffer.concat([name, number(0x10000000 + body.length), body]);
}

function number(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(value);
  return bytes;
}
