// Mail, letters, lists, people, folders and newsletters as a search finds them.

import { counted } from '../../shared/counts';
import type { Child, InboxItem, LettersItem, ListContainer, Newsletter, Person } from '../../shared/document';
import { kidById } from '../core/basics';
import { ageOf, writeDate } from '../core/dates';
import { ensureFolders } from '../core/records/ensure-folders';
import { state } from '../core/state';
import { folderItemCounts } from '../folders/rules';
import { pathOf } from '../letters/tree';
import { fmtDue } from '../lists/todo';
import { fateOf } from '../moments/newsletter';
import { personDob } from '../people/birthdays';
import { numberOf } from '../people/contacts';
import { RELATIONS } from '../people/relations';
import { _sStr, hayOf, madeOnce, SNIPPET, type SearchRecord, type Target } from './records';

/** There may be thousands, each with a long text. */
const knownMail = madeOnce<SearchRecord>();

export function mailRecords(mail: readonly InboxItem[] = state.inbox): SearchRecord[] {
  const names = new Map(state.people.map(({ email, name }) => [keyOf(email), name]));
  return mail.map((item) => {
    const { id, subject, from, fromName, date, text = '' } = item;
    // A name that the sender chose could be anybody's.
    const sender = (from && names.get(keyOf(from))) || fromName || from;
    return knownMail(item, [subject, from, fromName, sender, date, text], () => {
      const day = dayOf(date);
      return {
        kind: 'email',
        ts: (date && Date.parse(date)) || 0,
        icon: '✉️',
        title: subject || '(no subject)',
        subtitle: _sStr('from', sender, day && `· ${day}`),
        snippet: text.slice(0, SNIPPET),
        hay: hayOf(subject, from, fromName, sender, text),
        nav: { view: 'inbox', emailId: id, id },
      };
    });
  });
}

function keyOf(address = ''): string {
  return address.trim().toLowerCase();
}

export function letterRecords(): SearchRecord[] {
  return Object.values(state.lettersCards.items).map(letterRecord);
}

function letterRecord(item: LettersItem): SearchRecord {
  const { id, kind, folderId, from, kidId, occasion, subject, text, createdAt } = item;
  const [icon, name] = kind === 'card' ? ['🎴', 'Card'] : ['💌', 'Letter'];
  const child = kidById(kidId)?.name;
  const path = pathOf(folderId);
  return {
    kind: 'letter',
    ts: createdAt ?? 0,
    icon,
    title: subject || name,
    subtitle: _sStr(from && `from ${from}`, child && `for ${child}`, path && `· ${path}`, occasion),
    snippet: text ?? '',
    hay: hayOf(name, subject, text, from, child, occasion, path),
    nav: { view: 'letters', lcId: id, id },
  };
}

export function listRecords(): SearchRecord[] {
  const { todo, shopping, notes, recipes, custom } = state.lists;
  const listed = (
    [icon, title, subtitle]: readonly [string, string, string],
    hay: string,
    { id, ts = 0, snippet = '' }: { id: string; ts?: number | undefined; snippet?: string },
    nav: Target,
  ): SearchRecord => ({ kind: 'list', ts, icon, title, subtitle, snippet, hay, nav: { ...nav, id } });

  return [
    ...todo.items.map(({ id, text = '', done, due, time, createdAt: ts }) => {
      const words = `To-Do${done ? ' · done' : ''}${due ? ` · due ${fmtDue(due, time)}` : ''}`;
      const nav = { view: 'lists', listsTab: 'todo' };
      return listed(['✅', text, words], hayOf(text, 'todo to-do'), { id, ts }, nav);
    }),
    ...shopping.items.map(({ id, text = '', catId, createdAt: ts }) => {
      const name = nameIn(shopping.cats, catId);
      const nav = { view: 'lists', listsTab: 'shopping', shopCatId: catId };
      return listed(
        ['🛒', text, `Shopping${name && ` · ${name}`}`],
        hayOf(text, 'shopping', name),
        { id, ts },
        nav,
      );
    }),
    ...notes.items.map(({ id, text = '', createdAt, updatedAt }) => {
      const nav = { view: 'lists', listsTab: 'notes' };
      const title = text.trim().split('\n')[0] || 'Note';
      return listed(
        ['🗒', title, 'Note'],
        hayOf(text, 'note'),
        { id, ts: createdAt || updatedAt, snippet: text },
        nav,
      );
    }),
    ...recipes.items.map(({ id, text, listId, ingredients, method, createdAt: ts }) => {
      const snippet = _sStr(ingredients, method).slice(0, SNIPPET);
      const nav = { view: 'recipes', recipeListId: listId };
      return listed(
        ['🍳', text || 'Recipe', 'Recipe'],
        hayOf(text, ingredients, method, 'recipe'),
        { id, ts, snippet },
        nav,
      );
    }),
    ...Object.entries(custom).flatMap(([listsTab, { name, items }]) =>
      items.map(({ id, text, createdAt: ts }) =>
        listed(['📝', text, name || 'List'], hayOf(text, name), { id, ts }, { view: 'lists', listsTab }),
      ),
    ),
  ];
}

export function contactRecords(): SearchRecord[] {
  return [...state.family.map(childRecord), ...state.people.map(personRecord)];
}

function childRecord({ id, name, dob, notes = '' }: Child): SearchRecord {
  const age = ageOf(dob);
  return {
    kind: 'contact',
    ts: 0,
    icon: '🧒',
    title: name || 'Child',
    subtitle: `Your child${age && ` · ${age}`}`,
    snippet: notes,
    hay: hayOf(name, 'child kid age old birthday born', age, bornOn(dob), notes),
    nav: { view: 'family', id },
  };
}

function personRecord(person: Person): SearchRecord {
  const { id, name, relationship, email, mobile, phone, address, kids = [] } = person;
  const relation = RELATIONS.find((each) => each.id === relationship)?.label ?? relationship;
  const dob = personDob(person);
  const [born, age] = [bornOn(dob), ageOf(dob)];
  return {
    kind: 'contact',
    ts: 0,
    icon: '👤',
    title: name || 'Contact',
    subtitle: _sStr(relation, email, numberOf(person), born && `· 🎂 ${born}${age && ` · ${age}`}`),
    snippet: '',
    hay: hayOf(
      name,
      email,
      mobile,
      phone,
      relation,
      address,
      ...kids.map((kid) => kid.name),
      ...(dob ? ['birthday born age old', age, born] : []),
    ),
    nav: { view: 'family', id },
  };
}

export function folderRecords(): SearchRecord[] {
  let counts: ReturnType<typeof folderItemCounts> | undefined;
  return ensureFolders(state.config).map(({ id, name, icon }) => ({
    kind: 'folder',
    ts: 0,
    icon: icon || '📁',
    title: name || 'Folder',
    // Counting looks at every moment: only for a hit, and once.
    get subtitle() {
      const count = (counts ??= folderItemCounts()).get(id) ?? 0;
      return `Folder · ${counted(count, 'item')}`;
    },
    snippet: '',
    hay: hayOf(name, 'folder'),
    nav: { view: `folder-${id}` },
  }));
}

export function newsletterRecords(): SearchRecord[] {
  return state.newsletters.map((issue) => {
    const { id, title, month, year, sentAt, scheduledFor } = issue;
    const fate = fateOf(issue);
    // Put into the archive when it was scheduled, it goes out at its time.
    const day = dayOf(scheduledFor || sentAt);
    return {
      kind: 'newsletter',
      ts: sentAt ?? 0,
      icon: '📰',
      title: title || 'Family newsletter',
      subtitle: _sStr(
        month,
        year,
        fate === 'called off' ? '· called off' : day && `· ${DONE[fate ?? 'sent']} ${day}`,
      ),
      snippet: '',
      hay: hayOf(title, month, year, ...wordsIn(issue), 'newsletter'),
      nav: { view: 'newsletter', id },
    };
  });
}

const DONE = { scheduled: 'goes out', saved: 'saved as a PDF', sent: 'sent', used: 'sent' };

function wordsIn({ items = [] }: Newsletter): unknown[] {
  return items.flatMap(({ subject, text }) => [subject, text]);
}

function nameIn(lists: readonly ListContainer[], id: string | undefined): string {
  return lists.find((list) => list.id === id)?.name ?? '';
}

/** "3 Jan 2026" */
function dayOf(time: string | number | undefined): string {
  return time ? writeDate(time, { day: 'numeric', month: 'short', year: 'numeric' }) : '';
}

function bornOn(dob: string | null | undefined): string {
  return dob ? writeDate(dob, { day: 'numeric', month: 'long', year: 'numeric' }) : '';
}
