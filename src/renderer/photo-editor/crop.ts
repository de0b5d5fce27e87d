// Dragging the crop box. Everything is in the pixels of the stage on which the photo is shown.

import type { Crop } from './params';

export interface Box {
  x: number;
  y: number;
  w: number;
  h: number;
  /** The stage. */
  W: number;
  H: number;
}

/** A corner, top left, top right, bottom left, bottom right, or the whole box. */
export type Grip = 0 | 1 | 2 | 3 | 4;

const REACH = 26;
const SMALLEST = 40;

export function boxOf(crop: Crop | null, W: number, H: number): Box {
  const { x, y, w, h } = crop ?? { x: 0, y: 0, w: 1, h: 1 };
  return { x: x * W, y: y * H, w: w * W, h: h * H, W, H };
}

export function cropOf({ x, y, w, h, W, H }: Box): Crop {
  return { x: x / W, y: y / H, w: w / W, h: h / H };
}

/** What a pointer takes hold of; null beside the box. */
export function gripAt({ x, y, w, h }: Box, px: number, py: number): Grip | null {
  const isNear = (cornerX: number, cornerY: number): boolean =>
    Math.abs(px - cornerX) < REACH && Math.abs(py - cornerY) < REACH;
  if (isNear(x, y)) return 0;
  if (isNear(x + w, y)) return 1;
  if (isNear(x, y + h)) return 2;
  if (isNear(x + w, y + h)) return 3;
  return px > x && px < x + w && py > y && py < y + h ? 4 : null;
}

/** The box after a drag by `dx` and `dy`. It stays on the stage and never gets too small to be held. */
export function dragged(box: Box, grip: Grip, dx: number, dy: number): Box {
  const { x, y, w, h, W, H } = box;
  if (grip === 4) return { ...box, x: within(x + dx, 0, W - w), y: within(y + dy, 0, H - h) };
  const moved = { ...box };
  if (grip === 0 || grip === 2) {
    moved.x = within(x + dx, 0, x + Math.max(0, w - SMALLEST));
    moved.w = w + (x - moved.x);
  } else moved.w = within(w + dx, SMALLEST, W - x);
  if (grip === 0 || grip === 1) {
    moved.y = within(y + dy, 0, y + Math.max(0, h - SMALLEST));
    moved.h = h + (y - moved.y);
  } else moved.h = within(h + dy, SMALLEST, H - y);
  return moved;
}

/** Where both ends can't be kept, the upper one is. */
function within(value: number, least: number, most: number): number {
  return Math.min(Math.max(least, value), most);
}
