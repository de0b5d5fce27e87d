// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { Role } from '../../../shared/document';
import { openPage, phoneThatHeard, type Op, type Page } from './fake-family';
import { hidingOn, keptBack } from './fake-hiding';
import { FIRST, HISTORIES, isTied, live, only, seen, type Rest } from './fake-life';
import { createRelay, type Relay } from './fake-relay';

/** In days. */
const RESTS = [7, 45, 200, 730];
/** What was done with an e-mail is forgotten then. */
const MAIL_IS_OLD = 90;

let relay: Relay;
let pages: Page[];
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'] });
  vi.spyOn(console, 'warn').mockReturnValue(undefined);
  document.body.innerHTML = '<i id="toast"></i><i id="syncStatus"></i>';
  return () => void vi.useRealTimers();
});

/** `clocks`: how far ahead each is. */
async function openAll(computers: readonly [Role, clock: number][]): Promise<void> {
  relay = createRelay();
  pages = [];
  for (const [role, clock] of computers) pages.push(await openPage(role, clock, relay.join(role, clock)));
}

/** Half of those that come back end with that, so that nothing done since covers what they lack. */
function restOf(who: number, seed: number): Rest {
  return { relay, who, days: RESTS[seed % RESTS.length]!, isLast: (seed >> 2) % 2 === 0 };
}

function seenAfter({ days }: Rest, document: Op): Op {
  const { mail, ...more } = seen(document);
  return days < MAIL_IS_OLD ? { mail, ...more } : more;
}

test.each([
  ['hers', 0],
  ['his', 1],
])(
  'after a summer off %s has what all others have, and brings back nothing that was deleted',
  async (_, who) => {
    await openAll([
      ['admin', 90_000],
      ['coparent', 0],
    ]);
    for (let seed = FIRST; seed < FIRST + HISTORIES / 4; seed++) {
      const rest = restOf(who, seed);
      const heard = await live(seed, pages, { rest });
      const history = `history ${seed}, ${rest.days} days`;
      expect(lostFiles(rest), `files, ${history}`).toEqual([]);
      if (isTied(heard)) continue;
      const unheard = who === 0 ? unheardByHers(heard, rest.days) : new Set<string>();
      const [hers, his, phones] = [...pages.map(({ state }) => state as Op), phoneThatHeard(heard)].map(
        (document) => only((id) => !unheard.has(id), seenAfter(rest, document)),
      );
      expect(his, `his computer, ${history}`).toEqual(hers);
      expect(phones, `the phone, ${history}`).toEqual({ ...hers, ofComputers: phones!['ofComputers'] });
    }
  },
  3_600_000,
);

/** The scan of a health record that a phone has deleted is kept for a month, should it only be private. */
function lostFiles({ days }: Rest): string[] {
  const lost = pages.flatMap((page) => page.lostFiles());
  return days < 30 ? lost : lost.filter((path) => !path.endsWith('-scan.jpg'));
}

/**
 * What her phone deletes it tells her computer for a month. After that only the other parent's computer knows of it, and its word
 * isn't enough to delete what is hers, or to open to him what she keeps. His own photos he deletes within a day.
 */
function unheardByHers(heard: readonly Op[], days: number): Set<string> {
  if (days < 30) return new Set();
  const deleted = heard.flatMap(({ kind, op, eventId, id, folder }) => {
    if (folder?._deleted) return folder.id as string;
    return kind === 'event-del' || (kind === 'health-op' && op === 'delete')
      ? ((eventId ?? id) as string)
      : [];
  });
  const unheard = new Set(['healthShare', ...deleted]);
  const all = [...unheard, ...momentsIn([...unheard])];
  return new Set([...all, ...all.map((id) => `lc-${id}`)]);
}

/** On any of the computers. */
function momentsIn(folders: readonly string[]): string[] {
  const moments = pages.flatMap(({ state }) => state.events);
  return moments.filter(({ folderId }) => folders.includes(folderId ?? '')).map(({ id }) => id);
}

test('what she has hidden since isn’t left open on a computer of his that was off', async () => {
  await openAll([
    ['admin', 40],
    ['coparent', 0],
    ['coparent', -25],
  ]);
  const more = (page: Page, upTo: (limit: number) => number) =>
    hidingOn(page, upTo).map((deeds) => (page.role === 'admin' ? deeds : []));
  for (let seed = FIRST; seed < FIRST + HISTORIES / 4; seed++) {
    // Most families have one computer of each parent.
    const rest: Rest = { ...restOf(2, seed), filledBy: 'admin' };
    const heard = await live(seed, pages, { rest, more });
    const history = `history ${seed}, ${rest.days} days`;
    expect(lostFiles(rest), `files, ${history}`).toEqual([]);
    if (isTied(heard)) continue;
    const [hers, inUse, back] = pages as [Page, Page, Page];
    // A to-do whose date she keeps to herself has that date only where it came before.
    const ofDate = (id: string) => `td-${id.replace(' ', '-')}`;
    const shut = new Set((keptBack(hers) as { id: string }[]).flatMap(({ id }) => [id, ofDate(id)]));
    for (const id of Object.keys(hers.state.config.folderVisibility ?? {}))
      if (hers.visibility.isKeptToAdmin(id)) shut.add(id);
    // What he adds there goes nowhere, and a folder of his own that was hidden for a while he may have deleted in vain.
    const { deletedFolders = {} } = inUse.state.config;
    const inVain = (hers.state.config.folders ?? []).map(({ id }) => id).filter((id) => id in deletedFolders);
    const nowhere = new Set([...inVain, ...momentsIn([...shut, ...inVain])]);
    const left = (back.state.config.folders ?? []).filter(({ id }) => shut.has(id));
    expect(
      left.filter(({ id }) => !back.visibility.isKeptToAdmin(id)),
      history,
    ).toEqual([]);
    const all = [inUse, back].map(({ state }) => {
      const { visible: _visible, ...told } = seenAfter(rest, state as Op);
      return only((id) => !nowhere.has(id), told);
    });
    // He loses a shopping list or a note that turns private, and keeps all else that he has.
    const [known, kept] = all.map((each) => namesIn(each).filter((name) => /^(?:nt|sc|sh)-/.test(name)));
    expect(known, history).toEqual(expect.arrayContaining(kept!));
    const shown = new Set(namesIn(seen(hers.state)).filter((name) => !shut.has(name)));
    const [open, same] = all.map((each) => only((name) => shown.has(name), each));
    expect(same, history).toEqual(open);
  }
}, 3_600_000);

function namesIn(part: unknown): string[] {
  if (typeof part !== 'object' || part === null) return [];
  return Object.entries(part).flatMap(([name, inner]) => [name, ...namesIn(inner)]);
}
