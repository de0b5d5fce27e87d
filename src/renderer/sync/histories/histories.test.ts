// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { deedsOn } from './fake-deeds';
import { openPage, phoneThatHeard, type Op, type Page } from './fake-family';
import { drawFrom, FIRST, HISTORIES, isTied, live, seen, START, STEPS } from './fake-life';

let pages: Page[];
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  pages = [await openPage('admin', 90_000), await openPage('coparent', 0)];
  return () => void vi.useRealTimers();
});

test('two computers and a phone end with the same, whatever was changed where and arrived when', async () => {
  for (let seed = FIRST; seed < FIRST + HISTORIES; seed++) {
    const heard = await live(seed, pages);
    const [hers, his, phones] = [...pages.map(({ state }) => state as Op), phoneThatHeard(heard)].map(seen);
    expect(
      pages.flatMap((page) => page.lostFiles()),
      `files of history ${seed}`,
    ).toEqual([]);
    // Only his own computer knows then whose change is whose.
    if (isTied(heard.filter(({ from }) => from !== 0))) continue;
    expect(his, `his computer, history ${seed}`).toEqual(hers);
    if (isTied(heard)) continue;
    expect(phones, `the phone, history ${seed}`).toEqual({ ...hers, ofComputers: phones!['ofComputers'] });
  }
}, 600_000);

test('a computer that was away has all of it again after one full copy', async () => {
  const [hers, his] = pages as [Page, Page];
  for (let seed = FIRST; seed < FIRST + HISTORIES / 3; seed++) {
    await live(seed, pages, { offFrom: STEPS / 2 });
    for (const op of await hers.fullCopy()) await his.take(op);
    // What he changed since she deleted it goes to her again.
    for (const op of his.leaving()) await hers.take(op);
    const [there, here] = [hers, his].map(({ state }) => seen(state as Op));
    expect(here, `history ${seed}`).toEqual(there);
  }
}, 600_000);

test('a computer that a backup was put back on has all that was done since, after one full copy', async () => {
  const [hers, his] = pages as [Page, Page];
  for (let seed = FIRST; seed < FIRST + HISTORIES / 3; seed++) {
    await live(seed, pages, { steps: STEPS / 2 });
    const upTo = drawFrom(seed + 0.25);
    let now = START + 3_600_000;
    const act = async (page: Page, step: number): Promise<void> => {
      page.use((now += 5000));
      const areas = deedsOn(page, `${seed}.since ${step}`, upTo);
      const deeds = areas[seed % areas.length]!;
      await deeds[upTo(deeds.length)]!();
    };
    const tell = async (from: Page, to: Page, ops = from.leaving()): Promise<void> => {
      to.use(now);
      for (const op of ops) await to.take(op);
      from.use(now);
    };
    hers.state.config._toldPhonesAt = now + 90_000;
    const backup = structuredClone({ ...hers.state });
    for (let step = 0; step < STEPS / 2; step++) {
      await act(pages[upTo(2)]!, step);
      for (const [from, to] of [pages, pages.toReversed(), pages] as [Page, Page][]) {
        from.use(now);
        await tell(from, to);
      }
    }
    hers.use(now);
    const onPhones = await hers.phonesCopy();
    // Hers is gone, and he goes on.
    for (let step = 0; step < 5; step++) await act(his, STEPS + step);
    his.leaving();
    const copy = await his.fullCopy();
    hers.use(now);
    await hers.restore(backup, onPhones);
    await tell(his, hers, copy);
    hers.use(now);
    await tell(hers, his);
    // Phones aren't told whose a moment or a folder is, so that his deletion counts for nothing.
    const { deletedMoments, deletedFolders } = his.state.config;
    const isLeft = ({ id }: { id: string }) => !Object.hasOwn({ ...deletedMoments, ...deletedFolders }, id);
    hers.state.events = hers.state.events.filter(isLeft);
    hers.state.config.folders = hers.state.config.folders!.filter(isLeft);
    const [here, there] = [hers, his].map(({ state }) => {
      const { moments, ...all } = seen(state as Op);
      // Phones show a health record as what it is, wherever it was filed.
      return { ...all, moments: Object.entries(moments).filter(([id]) => !/^hp? /.test(id)) };
    });
    expect(here, `history ${seed}`).toEqual(there);
  }
}, 600_000);
