// Pictures on canvases: read, turned, cut and encoded. The processor draws them all (`willReadFrequently`): a graphics
// card scales a little differently, and the saved picture would no longer be the one that was seen.

import type { Crop, EditParams } from './params';
import { _peApplyPixels } from './pixels';

/** The longest side of a saved edit. */
const LONGEST = 4000;
const QUALITY = 0.92;

/** Reads a data URL, or the address or path of a stored picture; null when this computer can't. */
export async function readPicture(source: string): Promise<HTMLImageElement | null> {
  const picture = new Image();
  try {
    picture.src = await readable(source);
    await picture.decode();
  } catch {
    return null;
  }
  return picture.naturalWidth && picture.naturalHeight ? picture : null;
}

/** A canvas with the whole picture, turned by `rot` degrees and scaled down as `scaleFor` says of its turned size. */
export function turned(
  picture: HTMLImageElement,
  rot: number,
  scaleFor: (width: number, height: number) => number,
): CanvasRenderingContext2D {
  const { naturalWidth, naturalHeight } = picture;
  const isAcross = rot % 180 !== 0;
  const [wide, high] = isAcross ? [naturalHeight, naturalWidth] : [naturalWidth, naturalHeight];
  const scale = Math.min(1, scaleFor(wide, high));
  const width = Math.max(1, Math.round(wide * scale));
  const height = Math.max(1, Math.round(high * scale));

  const context = newCanvas(width, height);
  const [cos, sin] = QUARTERS[rot / 90] ?? [1, 0];
  context.setTransform(cos, sin, -sin, cos, width / 2, height / 2);
  // To the very edges, whatever rounding did to the size: a half covered last row would come out pale.
  const [across, down] = isAcross ? [height, width] : [width, height];
  context.drawImage(picture, -across / 2, -down / 2, across, down);
  return context;
}

/** Cosine and sine of the quarter turns, without the dust that Math.cos leaves. */
const QUARTERS: readonly [number, number][] = [
  [1, 0],
  [0, 1],
  [-1, 0],
  [0, -1],
];

/** The pixels inside the crop, or all of them. */
export function cropped(context: CanvasRenderingContext2D, crop: Crop | null): ImageData {
  const { width, height } = context.canvas;
  const { x, y, w, h } = crop ?? { x: 0, y: 0, w: 1, h: 1 };
  const left = Math.min(width - 1, Math.round(x * width));
  const top = Math.min(height - 1, Math.round(y * height));
  // Rounding both may reach one pixel past the edge.
  const across = Math.max(1, Math.min(Math.round(w * width), width - left));
  const down = Math.max(1, Math.min(Math.round(h * height), height - top));
  return context.getImageData(left, top, across, down);
}

/** Shows the pixels on a canvas of their size. */
export function put(canvas: HTMLCanvasElement, pixels: ImageData): void {
  // Setting a canvas's size makes it anew, too slow for each frame.
  if (canvas.width !== pixels.width) canvas.width = pixels.width;
  if (canvas.height !== pixels.height) canvas.height = pixels.height;
  contextOf(canvas).putImageData(pixels, 0, 0);
}

/** The picture as it is saved, from the whole source: a JPEG as a data URL. */
export function _peBakeFromImg(picture: HTMLImageElement, params: EditParams): string {
  const whole = turned(picture, params.rot, (width, height) => LONGEST / Math.max(width, height));
  const pixels = cropped(whole, params.crop);
  _peApplyPixels(pixels, params);
  put(whole.canvas, pixels);
  return encoded(whole.canvas, QUALITY);
}

/**
 * A picture whose longer side is at most `max`, for what travels inside a record. One that is small enough, or that
 * can't be read, comes back as it was given.
 */
export async function _shrinkDataUrl(dataUrl: string, max: number, q = 0.82): Promise<string> {
  const picture = await readPicture(dataUrl);
  if (!picture || Math.max(picture.naturalWidth, picture.naturalHeight) <= max) return dataUrl;
  try {
    return encoded(turned(picture, 0, (width, height) => max / Math.max(width, height)).canvas, q);
  } catch {
    return dataUrl;
  }
}

function encoded(canvas: HTMLCanvasElement, quality: number): string {
  const dataUrl = canvas.toDataURL('image/jpeg', quality);
  // What a browser answers for a canvas that it has no memory for.
  if (!dataUrl.startsWith('data:image/jpeg')) throw new Error('could not encode the image');
  return dataUrl;
}

function newCanvas(width: number, height: number): CanvasRenderingContext2D {
  const canvas = document.createElement('canvas');
  canvas.width = width;
  canvas.height = height;
  const context = contextOf(canvas);
  context.imageSmoothingQuality = 'high';
  // Paper under a drawing without a ground of its own, which a JPEG would make black.
  context.fillStyle = '#fff';
  context.fillRect(0, 0, width, height);
  return context;
}

function contextOf(canvas: HTMLCanvasElement): CanvasRenderingContext2D {
  const context = canvas.getContext('2d', { willReadFrequently: true });
  if (!context) throw new Error('there is no memory left for the picture');
  return context;
}

/**
 * A picture as data, whichever way it is named: a canvas may not be read once a file was drawn on it, and no other computer
 * can open a file of this one. Rejects when it can't be read.
 */
export async function readable(source: string): Promise<string> {
  if (/^(data|blob):/i.test(source)) return source;
  const answer = await kinhaven.imageDataUrl(pathOf(source));
  if (!answer.ok) throw new Error(answer.error);
  return answer.dataUrl;
}

/** The way back from `mediaUrl`. */
function pathOf(address: string): string {
  if (!/^file:/i.test(address)) return address;
  const { host, pathname } = new URL(address);
  const path = decodeURIComponent(pathname);
  return host ? `\\\\${host}${path.replaceAll('/', '\\')}` : path.replace(/^\/(?=[a-z]:)/i, '');
}
