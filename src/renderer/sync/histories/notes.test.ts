// @vitest-environment happy-dom
// Two computers and a phone write into one note at once. Computers put together what crosses on its way, also while one is off and
// starts anew; a phone sends the text as it has it.

import { beforeEach, expect, test, vi } from 'vitest';
import { openPage, phoneThatHeard, startedAnew, type Op, type Page } from './fake-family';
import { drawFrom, FIRST, HISTORIES, isTied, START } from './fake-life';

const PASS_MS = 250;
/** In passes. */
const WRITING = 80;
const LONGEST = 480;
const QUIET = 40;
/** How long a computer keeps a new line that a phone takes out. */
const CROSSING_MS = 20_000;

let pages: Page[];
beforeEach(async () => {
  pages = [await openPage('admin', 0), await openPage('coparent', 0)];
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] });
  return () => void vi.useRealTimers();
});

test('a note that all write into at once comes to rest with one text and all lines, and what is deleted then stays deleted', async () => {
  for (let seed = FIRST; seed < FIRST + HISTORIES / 2; seed++) {
    const upTo = drawFrom(seed);
    vi.setSystemTime(START + (seed - FIRST) * 86_400_000);
    const slowest = [200, 3000, 20_000][seed % 3]!;
    const doesPhoneWrite = seed % 2 > 0;
    const onPhone: Op[] = [];
    const fields = new Map<Page, HTMLTextAreaElement>();
    const offline = new Set<Page | null>();
    let mail: { to: Page | null; op: Op; at: number }[] = [];
    const send = (from: Page | null, ops: readonly Op[]) => {
      for (const op of ops)
        for (const to of [...pages, null])
          if (to !== from)
            mail.push({
              to,
              op: { ...op, from: pages.indexOf(from!) },
              at: Date.now() + 300 + upTo(slowest),
            });
    };
    const notesOn = (device: Page | null): Op[] =>
      (device?.state ?? phoneThatHeard(onPhone))['lists'].notes.items;
    const textOn = (device: Page | null) => notesOn(device)[0]!['text'] as string;

    /** Writes into the note, and leaves it in the same moment or later. */
    const write = async (device: Page | null, change: (text: string) => string) => {
      if (!device) {
        const [note] = notesOn(null);
        const updatedAt = Date.now();
        const item = { ...note, text: change(note!['text']), updatedAt };
        const op = {
          from: -1,
          id: `op ${updatedAt}`,
          kind: 'list-op',
          domain: 'notes',
          op: 'item',
          item,
          ts: updatedAt,
        };
        onPhone.push(op);
        return send(null, [op]);
      }
      const field = fields.get(device) ?? document.createElement('textarea');
      if (!fields.has(device)) {
        field.defaultValue = textOn(device);
        field.dataset['id'] = `n${seed}`;
      }
      fields.set(device, field);
      field.value = change(field.value);
      device.notesView.noteTyped(field);
      if (upTo(2)) await leave(device);
    };
    const leave = async (device: Page) => {
      const field = fields.get(device);
      fields.delete(device);
      await vi.advanceTimersByTimeAsync(20);
      if (field) await device.notesView.noteLeft(field);
    };
    const pass = async () => {
      await vi.advanceTimersByTimeAsync(PASS_MS);
      for (const page of pages) if (!offline.has(page)) send(page, page.leaving());
      const arrived = mail.filter(({ to, at }) => at <= Date.now() && !offline.has(to));
      mail = mail.filter((each) => !arrived.includes(each));
      for (const { to, op } of arrived) await (to ? to.take(op) : onPhone.push(op));
      return arrived.length;
    };
    const startAnew = async (page: Page) => {
      await leave(page);
      const next = await startedAnew(page);
      pages = pages.map((each) => (each === page ? next : each));
      mail = mail.map((each) => (each.to === page ? { ...each, to: next } : each));
      if (offline.delete(page)) offline.add(next);
    };
    const rest = async () => {
      for (const page of pages) await leave(page);
      offline.clear();
      let quiet = 0;
      for (let i = 0; i < LONGEST && quiet < QUIET; i++)
        quiet = (await pass()) || mail.length ? 0 : quiet + 1;
      expect(quiet, `at rest, history ${seed}`).toBe(QUIET);
      const [hers, his, phones] = [...pages, null].map(textOn);
      if (!isTied(onPhone)) expect([his, phones], `history ${seed}`).toEqual([hers, hers]);
      return hers!.split('\n');
    };

    for (const page of pages) page.begin();
    const item = { id: `n${seed}`, text: 'Milk\nEggs\nTea', createdAt: 1, updatedAt: Date.now() };
    const first = { id: 'first', kind: 'list-op', domain: 'notes', op: 'item', item, ts: Date.now() };
    for (const page of pages) await page.take(first);
    onPhone.push(first);
    const written = new Set<string>();
    const takenOut = new Set<string>();
    for (let i = 0; i < WRITING; i++) {
      await pass();
      for (const device of doesPhoneWrite ? [...pages, null] : pages) {
        await vi.advanceTimersByTimeAsync(20);
        if (device && !upTo(40) && !offline.delete(device)) offline.add(device);
        if (upTo(24)) continue;
        await write(device, (text) => {
          if (upTo(3)) {
            // None begins like another, as one does in which its writer has paused.
            written.add(`${i} more`);
            return `${text}\n${i} more`;
          }
          // What is the newest is what most are about.
          const [newest = ''] = /\n.*$/.exec(text) ?? [];
          takenOut.add(newest.trim());
          return text.slice(0, text.length - newest.length);
        });
        if (device && !upTo(12)) await startAnew(device);
      }
    }
    const lines = await rest();
    // What crosses a phone's text may be lost, and what is longer on its way than anybody waits.
    if (!doesPhoneWrite && slowest < 20_000)
      expect(lines, `history ${seed}`).toEqual(
        expect.arrayContaining([...written].filter((line) => !takenOut.has(line))),
      );
    expect(new Set(lines).size, `each line once, history ${seed}`).toBe(lines.length);

    const [writer, other] = [pages, pages.toReversed(), [pages[0], null]][seed % 3] as [Page, Page | null];
    const takeOut = () => write(other, (text) => text.replace('\nA gift', ''));
    await write(writer, (text) => `${text}\nA gift`);
    for (let i = 0; i < LONGEST && !textOn(other).includes('gift'); i++) await pass();
    await takeOut();
    // Whoever has just written it may take that for a text that crossed, but only once. Where a phone takes it out, so may each
    // computer that has just got the line.
    if ((await rest()).includes('A gift')) {
      if (!other) await vi.advanceTimersByTimeAsync(CROSSING_MS);
      await takeOut();
    }
    expect(await rest(), `deleted, history ${seed}`).not.toContain('A gift');
  }
}, 600_000);
