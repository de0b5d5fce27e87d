// What it costs to draw the timeline again after one new moment: in a real page, layout included, and beside a family
// that is a hundred times smaller.

import { build } from 'esbuild';
import { chromium } from 'playwright-core';
import { findBrowser } from '../../shell/browser/find';
import { sampleFamily } from '../../../tools/sample-family';

const ROUNDS = 40;

const page = `
import { createKinhaven } from './src/shared/bridge/index';
import { state } from './src/renderer/core/state';
import { renderTimeline } from './src/renderer/timeline/view';
import './src/renderer/core/look.css';
import './src/renderer/core/frame.css';
const none = { request: async () => null, listen() {} };
Object.assign(window, { state, renderTimeline, kinhaven: createKinhaven(none, { platform: 'linux', version: '1' }) });`;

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
  try {
    const times: number[] = [];
    for (const moments of [200, 20_000]) {
      const tab = await browser.newPage({ viewport: { width: 1200, height: 800 } });
      await tab.setContent(
        '<div id="s-main" class="screen active"><i></i><main id="mainview"><section class="view on" id="view-timeline"></section></main></div>',
      );
      await tab.addStyleTag({ content: text('.css') });
      await tab.addScriptTag({ content: text('.js') });
      times.push(
        await tab.evaluate(redraws, { document: sampleFamily(new Date(), moments), rounds: ROUNDS }),
      );
      await tab.close();
    }
    const [small = 0, big = 0] = times;
    return [
      { name: 'redraw after one new moment, 200 in the family', value: `${small.toFixed(1)} ms` },
      { name: 'redraw after one new moment, 20,000 in the family', value: `${big.toFixed(1)} ms` },
      { name: 'the big family costs', value: `${(big / small).toFixed(2)} times the small one (at most 2)` },
    ];
  } finally {
    await browser.close();
  }
}

interface Tab {
  state: ReturnType<typeof sampleFamily>;
  renderTimeline: () => void;
}

/** Runs in the page; answers the median. */
function redraws({ document: family, rounds }: { document: object; rounds: number }): number {
  const { state, renderTimeline } = globalThis as unknown as Tab;
  Object.assign(state, family);
  renderTimeline();
  const times: number[] = [];
  for (let i = 0; i < rounds; i++) {
    const now = new Date();
    state.events.push({
      id: `new-${i}`,
      type: 'moment',
      text: `Number ${i}`,
      ts: now.toISOString(),
      addedAt: now.getTime(),
    });
    const begun = performance.now();
    renderTimeline();
    document.body.getBoundingClientRect();
    times.push(performance.now() - begun);
  }
  return times.toSorted((a, b) => a - b)[rounds >> 1] ?? 0;
}
