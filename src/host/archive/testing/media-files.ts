// Tiny photos and videos for tests, with the dates and the transparency that a test asks for. JPEG and PNG decode to
// pictures; HEIC and MP4 have the structure of a real file and no picture in it.

import { crc32, deflateSync } from 'node:zlib';

export interface ExifTexts {
  /** `DateTimeOriginal`, as a camera writes it: `2024:03:01 14:30:22`. */
  dto?: string;
  /** `DateTime`: when the file was last written. */
  dt?: string;
  order?: 'II' | 'MM';
}

export interface HeicOptions extends ExifTexts {
  /** What stands before the dates inside their item; by default as phones write it. */
  lead?: Buffer;
  /** Bytes of pictures before the dates. */
  media?: number;
  /** Long ids and offsets, as in a file of many pictures. */
  wide?: boolean;
}

export interface Mp4Options {
  /** When the video was made; without it the field is left unset. */
  created?: Date;
  /** 64-bit times and sizes. */
  wide?: boolean;
  /** Bytes of media before the movie header. */
  media?: number;
}

export type PngKind = 'grey' | 'rgb' | 'palette' | 'clear palette' | 'grey alpha' | 'rgba';

const JPEG_PIXEL =
  '/9sAQwANDQ0NDg0OEBAOFBYTFhQeGxkZGx4tICIgIiAtRCoyKioyKkQ8STs3O0k8bFVLS1VsfWljaX2Xh4eXvrW++fn//8IACwgAAQABAQERAP/EABQAAQAAAAAAAAAAAAAAAAAAAAT/2gAIAQEAAAAAf//EABQQAQAAAAAAAAAAAAAAAAAAAAD/2gAIAQEAAT8Af//Z';

/** A photo of one grey pixel; `before` are segments that stand before the EXIF one. */
export function jpegBytes(exif: ExifTexts | null = null, before: Buffer[] = []): Buffer {
  const dates = exif ? [jpegSegment(0xe1, Buffer.concat([EXIF_NAME, tiffBytes(exif)]))] : [];
  return Buffer.concat([Buffer.from([0xff, 0xd8]), ...before, ...dates, Buffer.from(JPEG_PIXEL, 'base64')]);
}

export function jpegSegment(marker: number, payload: Buffer): Buffer {
  return Buffer.concat([Buffer.from([0xff, marker]), uint(payload.length + 2, 2), payload]);
}

/** The structure in which JPEG and HEIC carry their dates. */
export function tiffBytes({ dto, dt, order = 'II' }: ExifTexts): Buffer {
  const number = (value: number, size: number) =>
    order === 'II' ? uint(value, size).reverse() : uint(value, size);
  const entry = (tag: number, type: number, count: number, value: number) =>
    Buffer.concat([number(tag, 2), number(type, 2), number(count, 4), number(value, 4)]);

  const mainEnd = 8 + 2 + 12 * (dt === undefined ? 1 : 2) + 4;
  const exifEnd = mainEnd + 2 + (dto === undefined ? 0 : 12) + 4;
  const main = [...(dt === undefined ? [] : [entry(0x0132, 2, 20, exifEnd)]), entry(0x8769, 4, 1, mainEnd)];
  const exif = dto === undefined ? [] : [entry(0x9003, 2, 20, exifEnd + (dt === undefined ? 0 : 20))];
  return Buffer.concat([
    Buffer.from(order),
    number(42, 2),
    number(8, 4),
    ...[main, exif].flatMap((entries) => [number(entries.length, 2), ...entries, number(0, 4)]),
    ...[dt, dto].filter((text) => text !== undefined).map((text) => Buffer.from(`${text}\0`, 'latin1')),
  ]);
}

export function heicBytes(options: HeicOptions = {}): Buffer {
  const { media = 0, wide = false } = options;
  const lead = options.lead ?? Buffer.concat([uint(6, 4), EXIF_NAME]);
  const payload = Buffer.concat([lead, tiffBytes(options)]);
  const idBytes = wide ? 4 : 2;
  const sizeBytes = wide ? 8 : 4;

  const item = (id: number, type: string) =>
    box('infe', uint(wide ? 3 : 2, 1), uint(0, 3), uint(id, idBytes), uint(0, 2), ascii(type), uint(0, 1));
  const place = (id: number, start: number, length: number) => [
    uint(id, idBytes),
    uint(0, wide ? 4 : 2),
    uint(start, wide ? 8 : 0),
    uint(1, 2),
    uint(wide ? 0 : start, sizeBytes),
    uint(length, sizeBytes),
  ];
  const meta = (mediaStart: number) =>
    box(
      'meta',
      uint(0, 4),
      box('hdlr', uint(0, 8), ascii('pict'), uint(0, 13)),
      box('pitm', uint(0, 4), uint(1, 2)),
      box('iinf', uint(wide ? 1 : 0, 1), uint(0, 3), uint(2, idBytes), item(1, 'hvc1'), item(2, 'Exif')),
      box(
        'iloc',
        uint(wide ? 2 : 0, 1),
        uint(0, 3),
        uint(wide ? 0x8880 : 0x4400, 2),
        uint(2, idBytes),
        ...place(1, mediaStart, media),
        ...place(2, mediaStart + media, payload.length),
      ),
    );
  const type = box('ftyp', ascii('heic'), uint(0, 4), ascii('mif1heic'));
  const mediaStart = type.length + meta(0).length + 8;
  return Buffer.concat([type, meta(mediaStart), box('mdat', Buffer.alloc(media), payload)]);
}

export function mp4Bytes({ created, wide = false, media = 0 }: Mp4Options = {}): Buffer {
  // Movie time is counted from 1904.
  const time = uint(created ? created.getTime() / 1000 + 2_082_844_800 : 0, wide ? 8 : 4);
  const body = Buffer.alloc(media);
  return Buffer.concat([
    box('ftyp', ascii('isom'), uint(512, 4), ascii('isommp41')),
    wide ? Buffer.concat([uint(1, 4), ascii('mdat'), uint(16 + media, 8), body]) : box('mdat', body),
    box(
      'moov',
      box('mvhd', uint(wide ? 1 : 0, 1), uint(0, 3), time, time, uint(1000, 4), Buffer.alloc(wide ? 88 : 84)),
    ),
  ]);
}

/** A picture of one pixel. */
export function pngBytes(kind: PngKind): Buffer {
  const [colourType, pixel] = {
    grey: [0, [128]],
    rgb: [2, [200, 128, 100]],
    palette: [3, [0]],
    'clear palette': [3, [0]],
    'grey alpha': [4, [128, 0]],
    rgba: [6, [200, 128, 100, 0]],
  }[kind] as [number, number[]];
  const isPalette = colourType === 3;
  return Buffer.concat([
    Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'),
    chunk('IHDR', Buffer.concat([uint(1, 4), uint(1, 4), Buffer.from([8, colourType, 0, 0, 0])])),
    ...(isPalette ? [chunk('PLTE', Buffer.from([200, 128, 100]))] : []),
    ...(kind === 'clear palette' ? [chunk('tRNS', Buffer.from([0]))] : []),
    chunk('IDAT', deflateSync(Buffer.from([0, ...pixel]))),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

/** A box of an ISO media file. */
export function box(type: string, ...body: Buffer[]): Buffer {
  const content = Buffer.concat(body);
  return Buffer.concat([uint(8 + content.length, 4), ascii(type), content]);
}

/** A number as `size` bytes, the highest first. */
export function uint(value: number, size: number): Buffer {
  const bytes = Buffer.alloc(size);
  for (let at = size - 1, rest = value; at >= 0; at--, rest = Math.floor(rest / 256)) bytes[at] = rest % 256;
  return bytes;
}

const EXIF_NAME = Buffer.from('Exif\0\0', 'latin1');

function chunk(type: string, data: Buffer): Buffer {
  const content = Buffer.concat([ascii(type), data]);
  return Buffer.concat([uint(data.length, 4), content, uint(crc32(content), 4)]);
}

function ascii(text: string): Buffer {
  return Buffer.from(text, 'latin1');
}
