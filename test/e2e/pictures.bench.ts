// What a small change costs a family whose recipes, notes, contacts and letters have photos, beside one with few records: how much is
// written, and for how long page and host stand still.

import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { carriedChannels } from '../../src/host/archive/carried';
import type { FamilyDocument } from '../../src/shared/document';
import { FILES, heldIn } from '../../src/shared/document/files';
import { press } from '../../tools/demo-computer';
import { addPictures, type Pictured } from '../../tools/pictured-family';
import { sampleFamily } from '../../tools/sample-family';
import { usualMail } from '../../tools/usual-mail';
import { inApp } from './bench-page';

const ROUNDS = 3;
const STARTS = 3;
const MIB = 1024 * 1024;

interface Size {
  name: string;
  moments: number;
  mails: number;
  pictures: Pictured;
}

const FEW: Size = { name: 'few', moments: 20, mails: 20, pictures: { recipes: 2 } };
const MANY: Size = {
  name: 'many',
  moments: 3000,
  mails: 500,
  pictures: { recipes: 200, notes: 20, people: 400, letters: 150, issues: 120 },
};
/** Earlier versions couldn't save them. */
const BOOK: Size = { ...FEW, name: 'book', pictures: { recipes: 1000, size: 600_000 } };

type Deed = (page: Page) => Promise<() => Promise<void>>;

/** Each opens what it needs, and answers the change itself. */
const DEEDS: { [name: string]: Deed } = {
  'a tick on a to-do': async (page) => () => press(page, { do: 'toggleTodo', id: 'td-bench' }),
  'a shopping item': async (page) => {
    await page.click('#nav-lists');
    await page.getByRole('button', { name: 'Shopping' }).click();
    await page.fill('#shopText', 'Milk');
    return () => press(page, { do: 'addShopItem' });
  },
  'a note': async (page) => {
    await page.click('#nav-lists');
    await page.getByRole('button', { name: 'Notes' }).click();
    await page.fill('#noteText', 'Bring a hat');
    return () => press(page, { do: 'addNote' });
  },
  'a contact’s number': async (page) => {
    await press(page, { do: 'openPerson', id: 'p-bench' });
    await page.fill('#ppMobile', `04${Date.now()}`);
    return () => press(page, { do: 'savePerson' });
  },
  'a recipe’s name': async (page) => {
    await page.keyboard.press('Escape');
    await press(page, { do: 'viewRecipeDesktop', id: 'soup-0' });
    await page.click('[data-do=editRecipe]');
    await page.fill('#rcdName', `Soup ${Date.now()}`);
    return () => press(page, { do: 'saveRecipe', id: 'soup-0' });
  },
  'a mail marked read': async (page) => {
    await page.keyboard.press('Escape');
    return () => press(page, { do: 'toggleRead', id: 'm1' });
  },
};

export default async function bench(): Promise<{ name: string; value: string }[]> {
  const dir = mkdtempSync(join(tmpdir(), 'kh-bench-'));
  try {
    const [few, many, book] = [new Family(dir, FEW), new Family(dir, MANY), new Family(dir, BOOK)];
    for (const family of [few, many, book]) await family.write();
    for (const family of [few, many]) await family.settle();
    // By turns, as whatever else the computer does only adds to them.
    for (let start = 0; start < STARTS; start++) for (const family of [few, many]) await family.start();
    for (const family of [few, many]) await family.change(DEEDS);
    const [tick] = Object.entries(DEEDS);
    await book.change(Object.fromEntries([tick!]));
    const both = (read: (family: Family) => number) =>
      [few, many].map((each) => read(each).toFixed(0)).join(' and ');
    return [
      {
        name: 'start to main screen, few and many pictures',
        value: `${both(({ begun }) => begun)} ms (at most 1.5 times)`,
      },
      ...Object.keys(DEEDS).flatMap((name) => [
        {
          name: `${name}: written, page and host stood still`,
          value: `${[few, many].map((each) => (each.of(name).written / MIB).toFixed(2)).join(' and ')} MB (at most 3), ${both((each) => each.of(name).still)} ms (at most 50 more)`,
        },
      ]),
      {
        name: '1,000 recipes with photos: a tick until it is on disk',
        value: `${book.of(tick![0]).onDisk.toFixed(0)} ms (at most 1,000)`,
      },
    ];
  } finally {
    rmSync(dir, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  }
}

interface Cost {
  written: number;
  still: number;
  onDisk: number;
}

class Family {
  begun = Infinity;
  private readonly costs = new Map<string, Cost>();
  private readonly userData: string;
  private readonly dataDir: string;

  constructor(
    dir: string,
    private readonly size: Size,
  ) {
    this.userData = join(dir, size.name);
    this.dataDir = join(this.userData, 'kinhaven-data');
  }

  of(name: string): Cost {
    return this.costs.get(name) ?? { written: Infinity, still: Infinity, onDisk: Infinity };
  }

  /** In the form in which the app keeps it, with a file for each picture. */
  async write(): Promise<void> {
    const { moments, mails, pictures } = this.size;
    mkdirSync(this.dataDir, { recursive: true });
    const family = sampleFamily(new Date(), moments, this.dataDir);
    const { recipes, ...others } = pictures;
    const host = carriedChannels({ dataDir: this.dataDir });
    const setApart = async () => {
      for (const key of ['lists', 'people', 'lettersCards', 'newsletters'] as const)
        for (const { holder, field, picture } of heldIn(FILES.stored[key], family[key]))
          [holder[field]] = await host['carried:keep']([picture]);
    };
    // A few at a time: all of them together are more than fits the memory.
    for (let made = 0; made < recipes; made += 20) {
      await addPictures(family, {
        ...(made ? {} : others),
        recipes: Math.min(20, recipes - made),
        size: pictures.size ?? 1_900_000,
        from: made,
      });
      await setApart();
    }
    this.addBench(family);
    for (const [key, value] of Object.entries({ ...family, inbox: usualMail(mails) }))
      writeFileSync(join(this.dataDir, `${key}.json`), JSON.stringify(value));
  }

  private addBench({ lists, people }: FamilyDocument): void {
    const [list] = lists.todo.lists;
    lists.todo.items.push({ id: 'td-bench', listId: list!.id, text: 'Ticked', done: false });
    people.push({ id: 'p-bench', name: 'Ben', relationship: 'friend' });
  }

  /** The first start makes the window's profile, and gives each e-mail a file of its own. */
  async settle(): Promise<void> {
    const inbox = join(this.dataDir, 'inbox.json');
    await inApp(this.userData, async () => {
      // The list is written without their layouts once all of them have theirs.
      while (readFileSync(inbox, 'utf8').includes('"html":')) await wait(500);
      await this.isQuiet();
    });
  }

  async start(): Promise<void> {
    await inApp(this.userData, async (_, begun) => void (this.begun = Math.min(this.begun, begun)));
  }

  async change(deeds: { [name: string]: Deed }): Promise<void> {
    await inApp(this.userData, async (page) => {
      await this.isQuiet();
      for (const [name, prepare] of Object.entries(deeds))
        for (let round = 0; round < ROUNDS; round++) {
          const now = await this.costOf(page, await prepare(page));
          const best = this.of(name);
          const least = (what: keyof Cost) => Math.min(best[what], now[what]);
          this.costs.set(name, { written: least('written'), still: least('still'), onDisk: least('onDisk') });
        }
    });
  }

  /** What a start leaves for later is done. */
  private async isQuiet(): Promise<void> {
    await wait(15_000);
    await this.isWritten();
  }

  private async isWritten(): Promise<void> {
    while ((await this.writtenIn(2000)).bytes) await wait(100);
  }

  private async costOf(page: Page, change: () => Promise<void>): Promise<Cost> {
    await this.isWritten();
    const still = page.evaluate(longestPause);
    const written = this.writtenIn(4000);
    await change();
    const { bytes, first } = await written;
    return { written: bytes, still: await still, onDisk: first };
  }

  /** How much of the records is written anew in that time, and when the first is there. */
  private async writtenIn(ms: number): Promise<{ bytes: number; first: number }> {
    const look = () =>
      new Map(
        readdirSync(this.dataDir)
          .filter((name) => name.endsWith('.json'))
          .flatMap((name) => {
            const found = statSync(join(this.dataDir, name), { throwIfNoEntry: false });
            return found
              ? [[name, { mark: `${found.ino} ${found.mtimeMs}`, size: found.size }] as const]
              : [];
          }),
      );
    const begun = performance.now();
    let [known, bytes, first] = [look(), 0, Infinity];
    while (performance.now() - begun < ms) {
      await wait(5);
      const now = look();
      for (const [name, { mark, size }] of now) {
        if (known.get(name)?.mark === mark) continue;
        bytes += size;
        first = Math.min(first, performance.now() - begun);
      }
      known = now;
    }
    return { bytes, first };
  }
}

/** Runs in the page: for how long neither it nor the host answered, in three seconds. */
async function longestPause(): Promise<number> {
  const end = performance.now() + 3000;
  let longest = 0;
  const watch = async (beat: () => Promise<unknown>): Promise<void> => {
    for (let last = performance.now(); last < end;) {
      await beat();
      const now = performance.now();
      longest = Math.max(longest, now - last);
      last = now;
    }
  };
  await Promise.all([
    watch(() => new Promise((done) => setTimeout(done))),
    watch(() => kinhaven.storage.get('dismissedEmails')),
  ]);
  return longest;
}
