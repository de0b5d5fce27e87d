// What parents wrote last, what they deleted and what they ever hid, to tell whether any of it got lost or out.

import { containersIn, sharedLists } from '../../../shared/ops-reducer/shared-records';
import { partAt } from '../../sharing/calendar-words';
import { stampOf, type Op, type Page } from './fake-family';
import { keptBack } from './fake-hiding';

interface Word {
  text: string;
  at: number;
  /** The list that it stands on. */
  list: string;
  /** What stands where its date in the calendar is gone, and was renamed while that was hidden or before the to-do was there. */
  or?: string[];
}

export type Witness = ReturnType<typeof createWitness>;

export function createWitness() {
  const words = new Map<string, Word>();
  /** All that each of them ever said. */
  const former = new Map<string, Set<string>>();
  const deleted = new Set<string>();
  const hidden = new Set<string>();
  const before = new Map<Page, Map<string, Word>>();
  const titles = new Map<Page, Map<string, unknown>>();
  const titlesOn = ({ state }: Page) =>
    new Map(state.calendar.events.map(({ id, title, scope }) => [id, scope === 'private' ? null : title]));

  const note = (id: string, word: Word): void => {
    former.set(id, (former.get(id) ?? new Set()).add(word.text));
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
      titles.set(page, titlesOn(page));
    },
    after(page: Page): void {
      const [old, now] = [before.get(page)!, wordsOn(page)];
      for (const id of old.keys()) if (!now.has(id)) deleted.add(id);
      for (const [id, word] of now) if (word.text !== old.get(id)?.text) note(id, word);
      // A to-do says what its entry in the calendar says, also where it arrives only later.
      for (const event of page.state.calendar.events) {
        const id = `td-${event.id.replace(' ', '-')}`;
        const [todo, at] = [words.get(id), partAt(event, 'title')];
        const { title = '' } = event;
        const isSaid = titlesOn(page).get(event.id) === title && title !== titles.get(page)!.get(event.id);
        const held = page.state.lists.todo.items.find((item) => item.id === id);
        if (!todo || !isSaid || at <= todo.at || (held && held.calEventId !== event.id)) continue;
        const or = now.has(id) ? [] : [...(todo.or ?? []), todo.text];
        words.set(id, { ...todo, text: title, at, or });
      }
      for (const { id } of keptBack(page) as { id: string }[]) hidden.add(id);
    },
    /** `written`: the words that are new. Others a phone sends along as it has them. */
    ofPhone({ kind, op, eventId, id, text, folder, ...more }: Op, written: string): void {
      if (kind === 'calendar') {
        const { _deleted, title, updatedAt } = more as Op;
        if (_deleted) deleted.add(id);
        else if (title !== words.get(id)?.text) {
          const todo = `td-${id.replace(' ', '-')}`;
          note(id, { text: title, at: updatedAt, list: '' });
          const held = words.get(todo);
          if (held) note(todo, { ...held, text: title, at: updatedAt, or: [...(held.or ?? []), held.text] });
        }
        return;
      }
      if (kind === 'list-op') {
        const { domain, item, itemId, containerId, ts } = more as Op;
        if (itemId ?? containerId) deleted.add(itemId ?? containerId);
        // Of a to-do the later words stand, of others the later record.
        if (item && (domain === 'todo' ? item.text === written : item.text !== words.get(item.id)?.text))
          note(item.id, { text: item.text, at: ts, list: item.listId ?? item.catId ?? '' });
        return;
      }
      if (folder?._deleted) deleted.add(folder.id);
      if (kind === 'event-del' || op === 'delete') deleted.add(eventId ?? id);
      if (kind === 'event-cap' && !/^hp? /.test(eventId))
        note(eventId, { text, at: stampOf({ kind, ...more }), list: '' });
    },
    /** What is missing on a computer that has heard it all, or stands there in `older` words. */
    lostOn(page: Page, { older = true } = {}): string[] {
      const here = wordsOn(page);
      // Its date is gone, and may have been renamed where nobody had heard of that.
      const done = new Set(page.state.lists.todo.items.filter((item) => item.done).map(({ id }) => id));
      const dates = new Set(page.state.calendar.events.map(({ id }) => `td-${id.replace(' ', '-')}`));
      const isKept = (id: string, { text, or = [] }: Word) => {
        const said = here.get(id)?.text;
        // The date of a to-do goes with it, and says the same.
        const todo = `td-${id.replace(' ', '-')}`;
        const ofTodo = here.get(todo) ?? words.get(todo);
        if (id.startsWith('due ') && (said === undefined || said === ofTodo?.text)) return true;
        // Once that is ticked off the date follows it no further, and keeps what it was called until then.
        if (said !== undefined && done.has(todo) && former.get(todo)?.has(said)) return true;
        if (!older || done.has(id)) return said !== undefined;
        return said !== undefined && (said === text || (!dates.has(id) && or.includes(said)));
      };
      const isLost = ([id, word]: [string, Word]) =>
        !deleted.has(id) && !deleted.has(word.list) && !isKept(id, word);
      return [...words].filter(isLost).map(([id, { text }]) => `${id}: ${text}, not ${here.get(id)?.text}`);
    },
  };
}

/** Of moments, dates, lists, notes and letters. Health records have more words than one, and are told whole. */
function wordsOn({ state }: Page): Map<string, Word> {
  const { events, calendar, config, lists, lettersCards } = state;
  const found = new Map<string, Word>();
  const add = (records: readonly object[], textOf: (record: Op) => Word) => {
    for (const record of records as Op[]) found.set(record['id'], textOf(record));
  };
  add(events, ({ type, text = '', _at }) => ({
    text: type === 'health-record' ? '' : text,
    at: _at?.text ?? 0,
    list: '',
  }));
  const changes = config._at ?? {};
  const folders = (config.folders ?? []).filter(({ isSystem }) => !isSystem);
  add(folders, ({ id, name }) => ({ text: name, at: changes[`name ${id}`] ?? 0, list: '' }));
  add(calendar.events, (event) => ({ text: event['title'] ?? '', at: partAt(event, 'title'), list: '' }));
  add(Object.values(lettersCards.folders), () => ({ text: '', at: 0, list: '' }));
  const letters = Object.values(lettersCards.items).filter(({ id }) => id.startsWith('lc-letter-'));
  add(letters, ({ text, updatedAt }) => ({ text, at: updatedAt, list: '' }));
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
