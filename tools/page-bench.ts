// For benchmarks of the page: the app's own modules and look in a real browser, with layout and without a host.

import { build } from 'esbuild';
import { chromium, type Page } from 'playwright-core';
import { findBrowser } from '../src/shell/browser/find';

const FRAME = `
import { createKinhaven } from './src/shared/bridge/index';
import { defaultSettings } from './src/shared/settings';
import { state } from './src/renderer/core/state';
import './src/renderer/core/look.css';
import './src/renderer/core/frame.css';
const kinhaven = createKinhaven({ request: async () => null, listen() {} }, { platform: 'linux', version: '1' });
Object.assign(window, { state, kinhaven, kinhavenSettings: defaultSettings });`;

type InTab = <Answer>(run: (tab: Page) => Promise<Answer>) => Promise<Answer>;

/** `code` imports what is measured and puts it on the window; each tab begins with it, and with `view` on the main screen. */
export async function inBrowser<Answer>(
  code: string,
  view: string,
  measure: (inTab: InTab) => Promise<Answer>,
): Promise<Answer> {
  const { outputFiles } = await build({
    stdin: { contents: FRAME + code, resolveDir: process.cwd() },
    bundle: true,
    write: false,
    outdir: 'page',
    format: 'iife',
    logLevel: 'error',
    loader: { '.woff2': 'empty' },
  });
  const text = (end: string): string => outputFiles.find(({ path }) => path.endsWith(end))?.text ?? '';
  const browser = await chromium.launch({ executablePath: findBrowser() ?? '', args: ['--no-sandbox'] });
  try {
    return await measure(async (run) => {
      const tab = await browser.newPage({ viewport: { width: 1200, height: 800 } });
      await tab.setContent(
        `<div id="s-main" class="screen active"><i></i><main id="mainview">${view}</main></div>`,
      );
      await tab.addStyleTag({ content: text('.css') });
      await tab.addScriptTag({ content: text('.js') });
      const answer = await run(tab);
      await tab.close();
      return answer;
    });
  } finally {
    await browser.close();
  }
}
