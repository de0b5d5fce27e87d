// What an edit of a 12-megapixel photo costs in a real page: a slider's repaint, which should fit into a frame, a turn,
// and the saved picture.

import { build } from 'esbuild';
import { chromium } from 'playwright-core';
import sharp from 'sharp';
import { findBrowser } from '../../shell/browser/find';

const page = `
import { cropped, put, turned, readPicture, _peBakeFromImg } from './src/renderer/photo-editor/canvas';
import { _peDefaults } from './src/renderer/photo-editor/params';
import { _peApplyPixels } from './src/renderer/photo-editor/pixels';
const canvas = document.createElement('canvas');
const shrink = (width, height) => Math.sqrt(1_200_000 / (width * height));
window.measure = async (photo) => {
  const picture = await readPicture(photo);
  const source = cropped(turned(picture, 0, shrink), null);
  const shown = new ImageData(source.width, source.height);
  const median = (rounds, run) => {
    const times = Array.from({ length: rounds }, () => {
      const start = performance.now();
      run();
      return performance.now() - start;
    });
    return times.toSorted((a, b) => a - b)[rounds >> 1];
  };
  const repaint = (edit) => median(40, () => {
    shown.data.set(source.data);
    _peApplyPixels(shown, { ..._peDefaults(), ...edit });
    put(canvas, shown);
  });
  const all = { auto: true, bright: 10, sat: 20, vignette: 40, sharpen: 50 };
  return {
    'Repaint while Brightness moves': repaint({ bright: 30 }),
    'Repaint with Auto, Colour, Vignette and Sharpen on': repaint(all),
    'Turn': median(4, () => cropped(turned(picture, 90, shrink), null)),
    'Save, 4000 pixels wide': median(3, () => _peBakeFromImg(picture, { ..._peDefaults(), ...all })),
  };
};`;

export default async function bench(): Promise<{ name: string; value: string }[]> {
  const noise = { type: 'gaussian' as const, mean: 128, sigma: 30 };
  const photo = await sharp({ create: { width: 4032, height: 3024, channels: 3, background: '#888', noise } })
    .blur(2)
    .jpeg()
    .toBuffer();
  const bundle = await build({
    stdin: { contents: page, resolveDir: process.cwd() },
    bundle: true,
    write: false,
    format: 'iife',
    logLevel: 'error',
  });
  const browser = await chromium.launch({ executablePath: findBrowser() ?? '', args: ['--no-sandbox'] });
  try {
    const tab = await browser.newPage();
    await tab.addScriptTag({ content: bundle.outputFiles[0]!.text });
    const times = await tab.evaluate(
      (dataUrl) => (window as unknown as { measure(photo: string): Promise<object> }).measure(dataUrl),
      `data:image/jpeg;base64,${photo.toString('base64')}`,
    );
    return Object.entries(times).map(([name, ms]) => ({ name, value: `${(ms as number).toFixed(1)} ms` }));
  } finally {
    await browser.close();
  }
}
