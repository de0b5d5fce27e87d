// What parents wrote last, what they deleted and what they ever hid, to tell whether any of it got lost or out.

import { containersIn, sharedLists } from '../../shared/ops-reducer/shared-records';
import { stampOf, type Op, type Page } from './fake-family';
import { keptBack } from './fake-hiding';

interface Word {
  text: string;
  at: number;
  /** The list that it stands on. */
  list: string;
}

export type Witness = ReturnType<typeof createWitness>;

export function createWitness() {
  const words = new Map<string, Word>();
  const deleted = new Set<string>();
  const hidden = new Set<string>();
  const before = new Map<Page, Map<string, Word>>();
  const titles = new Map<Page, Map<string, unknown>>();

  const note = (id: string, word: Word): void => {
    if (word.at >= (words.get(id)?.at ?? 0)) words.set(id, word);
  };
  return {
    deleted,
    /** With what others have put on a hidden list. */
    wasHidden(id: string): boolean {
      return hidden.has(id) || hidden.has(words.get(id)?.list ?? '');
    },
    /** To call before each deed on a computer, and after it. */
    before(page: Page): void {
      before.set(page, wordsOn(page));
      titles.set(page, new Map(page.state.calendar.events.map(({ id, title }) => [id, title])));
    },
    after(page: Page): void {
      const [old, now] = [before.get(page)!, wordsOn(page)];
      for (const id of old.keys()) if (!now.has(id)) deleted.add(id);
      for (const [id, word] of now) if (word.text !== old.get(id)?.text) note(id, word);
      // A to-do says what its entry in the calendar says, also where it arrives only later.
      for (const { id, title = '', scope, updatedAt = 0 } of page.state.calendar.events) {
        const todo = words.get(`td-${id.replace(' ', '-')}`);
        if (todo && scope !== 'private' && title !== titles.get(page)!.get(id) && updatedAt > todo.at)
          Object.assign(todo, { text: title, at: updatedAt });
      }
      for (const { id } of keptBack(page) as { id: string }[]) hidden.add(id);
    },
    ofPhone({ kind, op, eventId, id, text, ...more }: Op): void {
      if (kind === 'event-del' || op === 'delete') deleted.add(eventId ?? id);
      if (kind === 'event-cap' && !/^hp? /.test(eventId))
        note(eventId, { text, at: stampOf({ kind, ...more }), list: '' });
    },
    /** What is missing on a computer that has heard it all, or stands there in `older` words. */
    lostOn(page: Page, { older = true } = {}): string[] {
      const here = wordsOn(page);
      const isKept = (id: string, text: string) => here.has(id) && (!older || here.get(id)!.text === text);
      const isLost = ([id, { text, list }]: [string, Word]) =>
        !deleted.has(id) && !deleted.has(list) && !isKept(id, text);
      return [...words].filter(isLost).map(([id, { text }]) => `${id}: ${text}, not ${here.get(id)?.text}`);
    },
  };
}

/** Of moments, lists, notes and letters. Health records have more words than one, and are told whole. */
function wordsOn({ state }: Page): Map<string, Word> {
  const { events, lists, lettersCards } = state;
  const found = new Map<string, Word>();
  const add = (records: readonly object[], textOf: (record: Op) => Word) => {
    for (const record of records as Op[]) found.set(record['id'], textOf(record));
  };
  add(events, ({ type, text = '', _at }) => ({
    text: type === 'health-record' ? '' : text,
    at: _at?.text ?? 0,
    list: '',
  }));
  add(Object.values(lettersCards.folders), () => ({ text: '', at: 0, list: '' }));
  for (const [domain] of sharedLists) {
    const containers = containersIn(lists[domain]);
    const isThere = ({ listId, catId = listId }: Op) => !catId || containers.some(({ id }) => id === catId);
    add(containers, () => ({ text: '', at: 0, list: '' }));
    add(
      (lists[domain].items as Op[]).filter(isThere),
      ({ text, updatedAt, listId = '', catId = listId }) => ({
        text,
        at: updatedAt,
        list: catId,
      }),
    );
  }
  return found;
}
