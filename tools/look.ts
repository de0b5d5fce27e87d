// Drives a computer of the sample family step by step and takes pictures of it. What can be said stands in look.mjs.

import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import type { Locator, Page } from 'playwright-core';
import { driveComputer } from './demo-computer';
import { receiveMail, takePhoto } from './demo-events';
import { DemoHome, phoneIn } from './demo-home';
import { memoriesNamed } from './demo-memories';

type Step = (page: Page, words: string, home: DemoHome) => Promise<unknown>;

const sizes = [
  { width: 900, height: 600 },
  { width: 1200, height: 800 },
];
const stepMs = 10_000;

const steps: Record<string, Step> = {
  async view(page, name) {
    const buttons = page.locator('[data-do=switchView]').filter({ visible: true });
    const names = await buttons.evaluateAll((all) => all.map((each) => each.getAttribute('data-view')));
    if (!names.includes(name)) throw new Error(`There are ${[...new Set(names)].join(', ')}.`);
    await buttons.nth(names.indexOf(name)).click();
  },
  async click(page, words) {
    const isSelector = /^[#.[]/.test(words);
    const target = isSelector
      ? await find(page, (place) => place.locator(words))
      : await find(
          page,
          (place) => place.getByRole('button', { name: words }),
          (place) => place.getByLabel(words),
          (place) => place.getByText(words),
        );
    await target.click();
  },
  async type(page, words) {
    const [, name = '', text = ''] = /^(.*?)=(.*)$/s.exec(words) ?? [];
    const field = await find(
      page,
      (place) => place.getByLabel(name),
      (place) => place.getByPlaceholder(name),
    );
    const isList = await field.evaluate((element) => element.tagName === 'SELECT');
    await (isList ? field.selectOption(text) : field.fill(text));
  },
  key: (page, name) => page.keyboard.press(name),
  async scroll(page, by) {
    await page.mouse.move(600, 300);
    await page.mouse.wheel(0, Number(by));
  },
  wait: (page, words) =>
    /^\d+$/.test(words) ? wait(Number(words)) : find(page, (place) => place.getByText(words)),
  reload: (page) => page.reload(),
  photo: async (_page, caption, { dir }) => takePhoto((await phoneIn(dir))!, caption),
  mail: (_page, subject, { relay }) => receiveMail(relay!.own!, subject),
};

export async function look(args: string[]): Promise<void> {
  const { values, positionals } = parseArgs({
    args,
    options: {
      second: { type: 'boolean' },
      archive: { type: 'boolean' },
      'handed-over': { type: 'boolean' },
      memories: { type: 'string' },
      keep: { type: 'string' },
    },
    allowPositionals: true,
  });
  const [folder, ...said] = positionals;
  if (!folder) throw new Error('Say where the pictures are to go: node tools/look.mjs FOLDER STEPS…');
  const { second, archive, keep } = values;
  const dir = resolve(keep ?? mkdtempSync(join(tmpdir(), 'kh-look-')));
  const home = new DemoHome(dir, () => undefined);
  let ended: Promise<void> | undefined;
  const end = () =>
    (ended ??= home.close().then(() => {
      if (!keep) rmSync(dir, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
    }));
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const)
    process.once(signal, () => void end().finally(() => process.exit(1)));
  try {
    const name = second ? 'ben' : archive ? 'archive' : 'hannah';
    await home.setUp([name]);
    if (values['handed-over']) await home.handOver(memoriesNamed(values.memories));
    const app = home.open(name, true);
    for (const stream of [app.stdout, app.stderr]) stream?.pipe(process.stdout, { end: false });
    const { page } = await driveComputer(app, home.computerOf(name));
    page.setDefaultTimeout(stepMs);
    await page.setViewportSize(sizes.at(-1)!);
    await page.locator('#s-main.active').waitFor();
    mkdirSync(folder, { recursive: true });
    await walk(page, said, { folder, home });
  } finally {
    await end();
  }
}

async function walk(
  page: Page,
  said: string[],
  { folder, home }: { folder: string; home: DemoHome },
): Promise<void> {
  for (const each of said) {
    const [, kind = 'view', words = ''] = /^(?:(\w+):)?(.*)$/s.exec(each) ?? [];
    try {
      if (kind === 'shot') await takePictures(page, folder, words);
      else if (each === 'reload') await page.reload();
      else if (Object.hasOwn(steps, kind)) await steps[kind]!(page, words, home);
      else throw new Error('There is no such step.');
    } catch (error) {
      await takePictures(page, folder, 'failed').catch(() => undefined);
      throw new Error(`“${each}” failed. ${error instanceof Error ? error.message : String(error)}`, {
        cause: error,
      });
    }
  }
  await takePictures(page, folder, 'end');
}

/** What is meant may lie in the dialog in front, and may show only in a moment. */
async function find(page: Page, ...ways: ((place: Locator) => Locator)[]): Promise<Locator> {
  const places = [page.getByRole('dialog').last(), page.locator('body')];
  const found = places.flatMap((place) => ways.map((way) => way(place).filter({ visible: true }).first()));
  for (const end = Date.now() + stepMs; Date.now() < end; await wait(100))
    for (const each of found) if (await each.isVisible()) return each;
  throw new Error('Nothing like that shows.');
}

async function takePictures(page: Page, folder: string, name: string): Promise<void> {
  for (const size of sizes) {
    await page.setViewportSize(size);
    await wait(300);
    const path = join(folder, `${name}-${size.width}.png`);
    await page.screenshot({ path, animations: 'disabled' });
    console.log(path);
  }
}
