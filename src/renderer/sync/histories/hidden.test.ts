// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { openPage, phoneThatHeard, type Op, type Page } from './fake-family';
import { hidingOn, keptBack, leakedIn, shareAll } from './fake-hiding';
import { FIRST, HISTORIES, isTied, live, only, seen, type Rest } from './fake-life';
import { createRelay, type Relay } from './fake-relay';
import { createWitness } from './fake-words';

const HOUR = 3_600_000;

let relay: Relay;
let pages: Page[];
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'] });
  vi.spyOn(console, 'warn').mockReturnValue(undefined);
  document.body.innerHTML = '<i id="toast"></i>';
  return () => void vi.useRealTimers();
});

/** `clocks`: how far ahead each is. */
async function openAll(clocks: readonly number[]): Promise<void> {
  relay = createRelay();
  pages = [];
  for (const [i, role] of (['admin', 'coparent', 'admin'] as const).entries())
    pages.push(await openPage(role, clocks[i]!, relay.join(role, clocks[i]!)));
}

/** Fails when anything leaves that is private. */
async function hideAndShow(seed: number, rest?: Rest) {
  const witness = createWitness();
  const told = new Set<unknown>();
  const heard = await live(seed, pages, {
    more: hidingOn,
    witness,
    end: shareAll,
    ...(rest && { rest }),
    sent: (page, ops) => expect(leakedIn(ops, page, told), `private words, history ${seed}`).toEqual([]),
  });
  // In a folder that was deleted while it was hidden moments stay hidden.
  const shut = new Set(pages.flatMap(keptBack).map(({ id }) => id as string));
  const lost = (among?: { older: boolean }) =>
    pages.flatMap((page) => witness.lostOn(page, among)).filter((word) => !shut.has(word.split(':')[0]!));
  return { witness, heard, shut, lost };
}

test.each([
  ['an hour', HOUR],
  ['a day', 24 * HOUR],
])(
  'with clocks %s apart nothing private leaves and nothing is lost',
  async (_, apart) => {
    await openAll([apart, 0, -25]);
    for (let seed = FIRST; seed < FIRST + HISTORIES / 5; seed++) {
      // Nobody can know then which words are the later ones.
      const { lost } = await hideAndShow(seed);
      expect(lost({ older: false }), `history ${seed}`).toEqual([]);
    }
  },
  3_600_000,
);

test('what one parent writes survives what the other hides, and nothing leaves while it is private', async () => {
  await openAll([40, 0, -25]);
  for (let seed = FIRST; seed < FIRST + HISTORIES; seed++) {
    const { witness, heard, shut, lost } = await hideAndShow(seed);
    const isAnywhere = (id: string) => !shut.has(id);
    const [hers, ...others] = pages.map(({ state }) => {
      const { moments, ...more } = only(isAnywhere, seen(state as Op));
      // Of records the words count, which stand among the rest.
      return { ...more, moments: only((id) => !/^hp? /.test(id), moments) };
    });
    for (const [i, theirs] of others.entries())
      expect(theirs, `computer ${i + 1}, history ${seed}`).toEqual(hers);
    expect(lost(), `words of history ${seed}`).toEqual([]);
    expect(
      pages.flatMap((page) => page.lostFiles()),
      `files of history ${seed}`,
    ).toEqual([]);

    const isOpen = (id: string) => !shut.has(id) && !witness.wasHidden(id) && !/^(hp?|due) /.test(id);
    const [phones, hersOpen] = [phoneThatHeard(heard), pages[0]!.state as Op].map((document) => {
      // Of these phones are told otherwise.
      const { ofComputers: _ofComputers, visible: _visible, healthShare: _share, ...told } = seen(document);
      return only(isOpen, told);
    });
    expect(phones, `the phone, history ${seed}`).toEqual(hersOpen);
  }
}, 3_600_000);

test.each([
  ['her main computer', 0],
  ['his', 1],
  ['her second one', 2],
])(
  'nothing private leaves, and all end with the same, when %s was off for a summer',
  async (_, who) => {
    await openAll([40, 0, -25]);
    for (let seed = FIRST; seed < FIRST + HISTORIES / 6; seed++) {
      const rest: Rest = { relay, who, days: [45, 200, 730][seed % 3]!, isLast: seed % 2 === 0 };
      const { witness, heard, shut, lost } = await hideAndShow(seed, rest);
      // A folder of his own that she hid for a while he may have deleted in vain.
      const [kept, deleted] = [pages[0]!.state.config.folders!, pages[1]!.state.config.deletedFolders ?? {}];
      if (isTied(heard) || kept.some(({ id }) => id in deleted)) continue;
      const [hers, ...others] = pages.map(({ state }) => {
        const { moments, mail: _mail, ...more } = only((id) => !shut.has(id), seen(state as Op));
        return { ...more, moments: only((id) => !/^hp? /.test(id), moments) };
      });
      for (const [i, theirs] of others.entries())
        expect(theirs, `computer ${i + 1}, history ${seed}`).toEqual(hers);
      // What was put on a list right before somebody made that private may have waited for longer than the relay keeps it.
      const neverHidden = lost().filter((word) => !witness.wasHidden(word.split(':')[0]!));
      expect(neverHidden, `words of history ${seed}`).toEqual([]);
    }
  },
  3_600_000,
);
