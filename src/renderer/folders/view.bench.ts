// What it costs to draw a folder's view again after one new moment: in a real page, layout included, and beside a
// family that is a hundred times smaller. The folder holds every moment of the family.

import { build } from 'esbuild';
import { chromium } from 'playwright-core';
import type { Moment } from '../../shared/document';
import { findBrowser } from '../../shell/browser/find';

const ROUNDS = 60;
/** Until the browser has compiled what runs again and again. */
const WARM_UP = 60;
const DAY = 86_400_000;

const page = `
import { createKinhaven } from './src/shared/bridge/index';
import { state } from './src/renderer/core/state';
import { ensureFolderView, renderFolderView } from './src/renderer/folders/view';
import './src/renderer/core/look.css';
import './src/renderer/core/frame.css';
import './src/renderer/folders/folders.css';
const none = { request: async () => null, listen() {} };
const kinhaven = createKinhaven(none, { platform: 'linux', version: '1' });
Object.assign(window, { state, ensureFolderView, renderFolderView, kinhaven });`;

export default async function bench(): Promise<{ name: string; value: string }[]> {
  const bundle = await build({
    stdin: { contents: page, resolveDir: process.cwd() },
    bundle: true,
    write: false,
    outdir: 'page',
    format: 'iife',
    logLevel: 'error',
  });
  const text = (end: string): string => bundle.outputFiles.find(({ path }) => path.endsWith(end))?.text ?? '';
  const browser = await chromium.launch({ executablePath: findBrowser() ?? '', args: ['--no-sandbox'] });
  const median = async (count: number, days: number): Promise<number> => {
    const tab = await browser.newPage({ viewport: { width: 1200, height: 800 } });
    await tab.setContent('<div id="s-main" class="screen active"><i></i><main id="mainview"></main></div>');
    await tab.addStyleTag({ content: text('.css') });
    await tab.addScriptTag({ content: text('.js') });
    const answer = await tab.evaluate(redraws, {
      moments: filed(count, days),
      rounds: ROUNDS,
      warmUp: WARM_UP,
    });
    await tab.close();
    return answer;
  };
  try {
    const rows: { name: string; value: string }[] = [];
    // All of one day, the folder is one long list; over five years, it opens on them.
    for (const [shown, days] of [
      ['cards', 0],
      ['years', 1800],
    ] as const) {
      const [small, big] = [await median(200, days), await median(20_000, days)];
      rows.push(
        { name: `redraw of a folder's ${shown}, 200 in the family`, value: `${small.toFixed(2)} ms` },
        { name: `redraw of a folder's ${shown}, 20,000 in the family`, value: `${big.toFixed(2)} ms` },
        {
          name: 'the big family costs',
          value: `${(big / small).toFixed(2)} times the small one (at most 2)`,
        },
      );
    }
    return rows;
  } finally {
    await browser.close();
  }
}

function filed(count: number, days: number): Moment[] {
  const now = new Date();
  const today = new Date(now.getFullYear(), now.getMonth(), now.getDate()).getTime();
  return Array.from({ length: count }, (_, i) => ({
    id: `m${i}`,
    type: 'photo',
    text: `What happened as number ${i}`,
    photo: `/archive/photos/IMG_${i}.jpg`,
    ts: new Date(today - (1 - i / count) * days * DAY).toISOString(),
    folderId: 'f',
  }));
}

interface Tab {
  state: { config: object; events: Moment[] };
  ensureFolderView: (folder: { id: string }) => void;
  renderFolderView: (folderId: string) => void;
}

/** Runs in the page; answers the median. */
function redraws({ moments, rounds, warmUp }: { moments: Moment[]; rounds: number; warmUp: number }): number {
  const { state, ensureFolderView, renderFolderView } = globalThis as unknown as Tab;
  Object.assign(state, { config: { folders: [{ id: 'f', name: 'Camera roll' }] }, events: moments });
  ensureFolderView({ id: 'f' });
  document.querySelector('#view-folder-f')?.classList.add('on');
  renderFolderView('f');
  const times: number[] = [];
  for (let i = 0; i < warmUp + rounds; i++) {
    state.events.push({ id: `new-${i}`, text: `Number ${i}`, ts: new Date().toISOString(), folderId: 'f' });
    const begun = performance.now();
    renderFolderView('f');
    document.body.getBoundingClientRect();
    if (i >= warmUp) times.push(performance.now() - begun);
  }
  return times.toSorted((a, b) => a - b)[rounds >> 1] ?? 0;
}
