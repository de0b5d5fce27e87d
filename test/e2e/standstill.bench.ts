// How long the page stands still at most when a parent opens a view, searches or changes an event: in a family with the records
// of many years, beside a small one. In time of the processor, so that whatever else the computer does hardly counts.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import type { FamilyDocument } from '../../src/shared/document';
import { press } from '../../tools/demo-computer';
import { inApp, writeFamily } from './bench-page';

const ROUNDS = 5;
const DAY = 86_400_000;
/** The messages of the morning are over by then. */
const SETTLES = 30_000;
/** Until what a press leads to is drawn. */
const DRAWN = 700;

const VIEWS =
  'timeline today calendar gallery lists recipes wishlist letters inbox newsletter family settings'.split(
    ' ',
  );

type Data = Record<string, string>;

/** What is pressed before, and what is measured: an action with its data, or words for the search. */
const DEEDS: { [name: string]: [before: Data, measured: Data | string] } = {
  ...Object.fromEntries(
    VIEWS.map((view) => [
      `opening “${view}”`,
      [
        { do: 'switchView', view: view === 'timeline' ? 'today' : 'timeline' },
        { do: 'switchView', view },
      ],
    ]),
  ),
  'all of the gallery': [
    { do: 'switchView', view: 'gallery' },
    { do: 'chooseGalleryTab', id: 'all' },
  ],
  'the agenda': [
    { do: 'switchView', view: 'calendar' },
    { do: 'setCalView', key: 'agenda' },
  ],
  'an event moved': [
    { do: 'setCalView', key: 'day' },
    { do: 'bumpCalEvent', id: 'cal-dinner' },
  ],
  'a letter of a search': [{ do: 'switchView', view: 'search' }, 'a'],
  'a word of a search': [{ do: 'switchView', view: 'search' }, 'swim'],
};

export default async function bench(): Promise<{ name: string; value: string }[]> {
  const few = await standstills(60);
  const many = await standstills(20_000, addYears);
  return Object.keys(DEEDS).map((name) => {
    const [one, other] = [few.get(name) ?? 0, many.get(name) ?? 0];
    const value = `${one.toFixed()} ms, after many years ${other.toFixed()} ms: ${(other - one).toFixed()} more (at most 50)`;
    return { name, value };
  });
}

async function standstills(
  moments: number,
  grow?: (family: FamilyDocument) => void,
): Promise<Map<string, number>> {
  const dir = mkdtempSync(join(tmpdir(), 'kh-bench-'));
  writeFamily(dir, moments, grow);
  try {
    return await inApp(dir, async (page) => {
      await wait(SETTLES);
      const found = new Map<string, number>();
      for (const [name, [before, measured]] of Object.entries(DEEDS)) {
        const times: number[] = [];
        for (let round = 0; round < ROUNDS; round++) {
          await act(page, before);
          await wait(DRAWN);
          const date = new Date(Date.now() + (1 + (round % 2)) * DAY).toISOString().slice(0, 10);
          const deed = typeof measured === 'string' ? measured : { date, ...measured };
          times.push(await longestTask(page, () => act(page, deed)));
        }
        found.set(name, times.toSorted((a, b) => a - b)[ROUNDS >> 1]!);
      }
      return found;
    });
  } finally {
    rmSync(dir, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  }
}

/** Presses a control with this data, or types into the search. */
async function act(page: Page, deed: Data | string): Promise<void> {
  if (typeof deed !== 'string') return press(page, deed);
  await page.evaluate((words) => {
    const field = document.querySelector<HTMLInputElement>('#searchInput')!;
    field.value = words;
    field.dispatchEvent(new Event('input', { bubbles: true }));
  }, deed);
}

interface TraceEvent {
  name: string;
  pid: number;
  tid: number;
  args: { name?: string };
  /** Microseconds of the processor. */
  tdur?: number;
}

async function longestTask(page: Page, run: () => Promise<void>): Promise<number> {
  const session = await page.context().browser()!.newBrowserCDPSession();
  const events: TraceEvent[] = [];
  session.on('Tracing.dataCollected', ({ value }) => void events.push(...(value as unknown as TraceEvent[])));
  await session.send('Tracing.start', { traceConfig: { includedCategories: ['toplevel'] } });
  await run();
  await wait(DRAWN);
  const complete = new Promise((done) => session.once('Tracing.tracingComplete', done));
  await session.send('Tracing.end');
  await complete;
  await session.detach();
  const threadOf = ({ pid, tid }: TraceEvent): string => `${pid} ${tid}`;
  const pages = new Set(events.filter(({ args }) => args.name === 'CrRendererMain').map(threadOf));
  const tasks = events.filter((event) => event.name.endsWith('RunTask') && pages.has(threadOf(event)));
  return Math.max(0, ...tasks.map(({ tdur = 0 }) => tdur)) / 1000;
}

/** Beside the moments of many years: as many as a busy family has by then of everything else. */
function addYears({ calendar, lists, people }: FamilyDocument): void {
  const more = <T extends { id: string }>(
    records: T[],
    count: number,
    change: (i: number) => Partial<T> = () => ({}),
  ) => {
    const [...first] = records;
    for (let i = 0; i < count; i++)
      records.push({ ...first[i % first.length]!, ...change(i), id: `more-${i}` });
  };
  const day = (i: number): string => new Date(Date.now() + (300 - i) * DAY).toISOString().slice(0, 10);
  more(calendar.events, 6000, (i) => ({ date: day(i % 4000), recurring: null }));
  more(people, 400);
  more(lists.recipes.items, 200);
  more(lists.todo.items, 300);
  more(lists.notes.items, 100);
}
