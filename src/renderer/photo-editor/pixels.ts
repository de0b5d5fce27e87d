// The colours of an edit. The preview and the saved picture both go through here, so a parent gets what she saw.
// Everything is exact: the same pixels and parameters give the same result on every computer.

import { changesColours, type EditParams } from './params';

/** Four bytes a pixel, as a canvas has them. They round to the nearest value, halves to the even one. */
export interface Pixels {
  data: Uint8ClampedArray;
  width: number;
  height: number;
}

/** The part of all pixels that may be blown out at either end by automatic levels. */
const CLIPPED = 0.005;
/** A flat picture, such as fog, stays flat. */
const LEAST_SPREAD = 30;

/** Changes the picture in place. Alpha stays. */
export function _peApplyPixels(picture: Pixels, params: EditParams): void {
  if (!changesColours(params)) return;
  const { red, green, blue } = toneTables(params, params.auto ? levelsOf(picture.data) : [0, 255]);
  if (params.sat || params.vignette) paint(picture, red, green, blue, params);
  else look(picture.data, red, green, blue);
  if (params.sharpen) _peSharpen(picture, params.sharpen / 100);
}

/** Lifts each pixel off the blur around it. The outermost rows and columns have no such blur and stay. */
export function _peSharpen({ data, width, height }: Pixels, amount: number): void {
  // The blur is half the pixel itself and half its four neighbours; what the pixel has over it counts 1.2 times.
  const lift = amount * 1.2 * 0.125;
  const row = width * 4;
  // The untouched rows that the next one still needs. A copy of the whole picture would take longer than the work.
  let above = data.slice(0, row);
  let here = new Uint8ClampedArray(row);
  for (let y = 1; y < height - 1; y++) {
    const start = y * row;
    here.set(data.subarray(start, start + row));
    for (let x = 4; x < row - 4; x += 4) {
      for (let at = x; at < x + 3; at++) {
        const centre = here[at]!;
        const around = here[at - 4]! + here[at + 4]! + above[at]! + data[start + row + at]!;
        data[start + at] = centre + (4 * centre - around) * lift;
      }
    }
    [above, here] = [here, above];
  }
}

/** The darkest and the brightest value that count, from the pixels' brightness. */
function levelsOf(data: Uint8ClampedArray): [low: number, high: number] {
  const counts = new Uint32Array(256);
  for (let i = 0; i < data.length; i += 4) counts[luma(data[i]!, data[i + 1]!, data[i + 2]!)]!++;
  const clip = (data.length / 4) * CLIPPED;
  let low = 0;
  for (let count = counts[0]!; count <= clip && low < 255; count += counts[low]!) low++;
  let high = 255;
  for (let count = counts[255]!; count <= clip && high > 0; count += counts[high]!) high--;
  return high - low < LEAST_SPREAD ? [0, 255] : [low, high];
}

function luma(red: number, green: number, blue: number): number {
  return (77 * red + 151 * green + 28 * blue) >> 8;
}

/** All that depends on a value alone, worked out once for each of the 256. */
function toneTables(params: EditParams, [low, high]: [number, number]) {
  const stretch = 255 / (high - low);
  const brightness = 1 + (params.bright / 100) * 0.5;
  const contrast = 1 + (params.contrast / 100) * 0.5;
  const shadows = (params.shadows / 100) * 70;
  const highlights = (params.highlights / 100) * 70;
  const warmth = Math.round((params.warmth / 100) * 28);

  const red = new Uint8ClampedArray(256);
  const green = new Uint8ClampedArray(256);
  const blue = new Uint8ClampedArray(256);
  for (let value = 0; value < 256; value++) {
    let tone = params.auto ? (value - low) * stretch : value;
    tone = (tone * brightness - 127.5) * contrast + 127.5;
    if (shadows) tone += shadows * square(Math.max(0, 1 - tone / 255));
    if (highlights) tone += highlights * square(Math.min(1, Math.max(0, tone / 255)));
    tone = Math.min(255, Math.max(0, tone));
    red[value] = tone + warmth;
    green[value] = tone;
    blue[value] = tone - warmth;
  }
  return { red, green, blue };
}

type Table = Uint8ClampedArray;

/** The short way while neither colour nor vignette is asked for. */
function look(data: Uint8ClampedArray, red: Table, green: Table, blue: Table): void {
  for (let i = 0; i < data.length; i += 4) {
    data[i] = red[data[i]!]!;
    data[i + 1] = green[data[i + 1]!]!;
    data[i + 2] = blue[data[i + 2]!]!;
  }
}

function paint({ data, width, height }: Pixels, red: Table, green: Table, blue: Table, params: EditParams) {
  const saturation = 1 + params.sat / 100;
  const vignette = params.vignette / 100;
  const [centreX, centreY] = [width / 2, height / 2];
  const scale = 1 / Math.sqrt(centreX * centreX + centreY * centreY);
  const across = Float64Array.from({ length: width }, (_, x) => square((x - centreX) * scale));

  for (let y = 0, i = 0; y < height; y++) {
    const down = square((y - centreY) * scale);
    for (let x = 0; x < width; x++, i += 4) {
      let r = red[data[i]!]!;
      let g = green[data[i + 1]!]!;
      let b = blue[data[i + 2]!]!;
      if (saturation !== 1) {
        const grey = luma(r, g, b);
        r = grey + (r - grey) * saturation;
        g = grey + (g - grey) * saturation;
        b = grey + (b - grey) * saturation;
      }
      if (vignette) {
        // 0 in the middle, 1 in a corner.
        const distance = Math.sqrt(across[x]! + down);
        if (distance > 0.45) {
          const light = 1 - vignette * 0.75 * square((distance - 0.45) / 0.55);
          r *= light;
          g *= light;
          b *= light;
        }
      }
      data[i] = r;
      data[i + 1] = g;
      data[i + 2] = b;
    }
  }
}

function square(value: number): number {
  return value * value;
}
