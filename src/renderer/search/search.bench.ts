// What one more letter in the search costs, in a real page and with layout: in a family with tens of thousands of moments,
// and beside one that is a hundred times smaller. Each letter comes after a change, which it has to find.

import { build } from 'esbuild';
import { chromium } from 'playwright-core';
import { sampleFamily } from '../../../tools/sample-family';
import { findBrowser } from '../../shell/browser/find';

const ROUNDS = 40;
/** From what nearly every moment holds to what a single one does. */
const QUERIES = ['a', 'ava', 'swim', 'how do i share'];

const page = `
import { createKinhaven } from './src/shared/bridge/index';
import { defaultSettings } from './src/shared/settings';
import { listenForActions } from './src/renderer/core/actions';
import { state } from './src/renderer/core/state';
import { switchView } from './src/renderer/core/views';
import './src/renderer/core/look.css';
import './src/renderer/core/frame.css';
import { search } from './src/renderer/search/index';
const none = { request: async () => null, listen() {} };
const kinhaven = createKinhaven(none, { platform: 'linux', version: '1' });
Object.assign(window, { state, switchView, kinhaven, kinhavenSettings: defaultSettings });
listenForActions();
search();`;

export default async function bench(): Promise<{ name: string; value: string }[]> {
  const bundle = await build({
    stdin: { contents: page, resolveDir: process.cwd() },
    bundle: true,
    write: false,
    outdir: 'page',
    format: 'iife',
    logLevel: 'error',
    loader: { '.woff2': 'empty' },
  });
  const text = (end: string): string => bundle.outputFiles.find(({ path }) => path.endsWith(end))?.text ?? '';
  const browser = await chromium.launch({ executablePath: findBrowser() ?? '', args: ['--no-sandbox'] });
  const measured = async (moments: number) => {
    const tab = await browser.newPage({ viewport: { width: 1200, height: 800 } });
    await tab.setContent(
      '<div id="s-main" class="screen active"><i></i><main id="mainview"><section class="view" id="view-search"></section></main></div>',
    );
    await tab.addStyleTag({ content: text('.css') });
    await tab.addScriptTag({ content: text('.js') });
    const document = sampleFamily(new Date(), moments);
    const times = await tab.evaluate(keystrokes, { document, rounds: ROUNDS, queries: QUERIES });
    await tab.close();
    return times;
  };
  try {
    const [small, big] = [await measured(200), await measured(20_000)];
    return QUERIES.map((query, i) => {
      const [one, other] = [small[i] ?? 0, big[i] ?? 0];
      const value = `${other.toFixed(1)} ms, with 200 ${one.toFixed(1)} ms: ${(other - one).toFixed(1)} more (at most 50)`;
      return { name: `a letter of “${query}” with 20,000 moments`, value };
    });
  } finally {
    await browser.close();
  }
}

interface Tab {
  state: ReturnType<typeof sampleFamily>;
  switchView: (name: string) => void;
}

/** Runs in the page; answers the median for each query. */
function keystrokes({
  document: family,
  rounds,
  queries,
}: {
  document: object;
  rounds: number;
  queries: string[];
}): number[] {
  const { state, switchView } = globalThis as unknown as Tab;
  Object.assign(state, family);
  switchView('search');
  const field = document.querySelector<HTMLInputElement>('#searchInput')!;
  const type = (text: string): void => {
    field.value = text;
    field.dispatchEvent(new Event('input', { bubbles: true }));
    document.body.getBoundingClientRect();
  };
  const last = state.events.at(-1)!;
  return queries.map((query) => {
    const times = Array.from({ length: rounds }, (_, i) => {
      last.text = `changed${i}`;
      type(last.text);
      if (!document.querySelector('.hit')?.textContent.includes(last.text))
        throw new Error('Missed a change');
      const begun = performance.now();
      type(query);
      return performance.now() - begun;
    });
    return times.toSorted((a, b) => a - b)[rounds >> 1] ?? 0;
  });
}
