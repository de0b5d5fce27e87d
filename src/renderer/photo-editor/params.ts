// What an edit of a photo consists of, and the tools that change it.

export interface EditParams extends Sliders {
  /** Clockwise: 0, 90, 180 or 270 degrees. */
  rot: number;
  /** What is kept of the turned picture; null for all of it. */
  crop: Crop | null;
  /** Automatic levels. */
  auto: boolean;
}

/** From -100 to 100, the last two from 0 to 100. Each leaves the picture alone at 0. */
export interface Sliders {
  bright: number;
  shadows: number;
  highlights: number;
  contrast: number;
  sat: number;
  warmth: number;
  vignette: number;
  sharpen: number;
}

/** Parts of the picture's width and height, 0 to 1. */
export interface Crop {
  x: number;
  y: number;
  w: number;
  h: number;
}

export type Tool = SliderTool | { key: 'auto' | 'rotate' | 'crop'; label: string };

export interface SliderTool {
  key: keyof Sliders;
  label: string;
  min: number;
  max: number;
}

/** In the order of the tool strip. */
export const _PE_TOOLS: readonly Tool[] = [
  { key: 'auto', label: '✨ Auto' },
  { key: 'rotate', label: '⟳ Rotate' },
  { key: 'crop', label: '⬜ Crop' },
  { key: 'bright', label: '☀️ Brightness', min: -100, max: 100 },
  { key: 'shadows', label: '🌗 Shadows', min: -100, max: 100 },
  { key: 'highlights', label: '🌕 Highlights', min: -100, max: 100 },
  { key: 'contrast', label: '◐ Contrast', min: -100, max: 100 },
  { key: 'sat', label: '🌈 Colour', min: -100, max: 100 },
  { key: 'warmth', label: '🌡 Warmth', min: -100, max: 100 },
  { key: 'vignette', label: '⭕ Vignette', min: 0, max: 100 },
  { key: 'sharpen', label: '🔪 Sharpen', min: 0, max: 100 },
];

/** What automatic levels start from: the photo's own tones. */
export const TONES = ['bright', 'shadows', 'highlights', 'contrast', 'sat', 'warmth'] as const;

const SLIDERS = [...TONES, 'vignette', 'sharpen'] as const;
/** A crop that was dragged back to the edges is none. */
const NEARLY = 0.002;

export function _peDefaults(): EditParams {
  return {
    rot: 0,
    crop: null,
    auto: false,
    bright: 0,
    shadows: 0,
    highlights: 0,
    contrast: 0,
    sat: 0,
    warmth: 0,
    vignette: 0,
    sharpen: 0,
  };
}

export function isSlider(tool: Tool | undefined): tool is SliderTool {
  return !!tool && 'min' in tool;
}

/** Whether the edit would leave every pixel in its place and colour. */
export function _peUntouched(params: EditParams): boolean {
  return params.rot === 0 && isWhole(params.crop) && !changesColours(params);
}

export function changesColours(params: EditParams): boolean {
  return params.auto || SLIDERS.some((key) => params[key] !== 0);
}

function isWhole(crop: Crop | null): boolean {
  return !crop || (crop.x < NEARLY && crop.y < NEARLY && crop.w > 1 - NEARLY && crop.h > 1 - NEARLY);
}
