import { expect, test } from 'vitest';
import { wellFormed, wellFormedList } from './well-formed';

test('keeps a whole record as it is, with what only other versions know', () => {
  const moment = {
    id: '7',
    ts: '2026-01-13T09:00:00.000Z',
    text: null,
    photo: 1,
    tags: ['gran'],
    med: { name: 'Syrup', dose: '5 ml' },
    fromALaterVersion: { any: ['thing'] },
  };
  expect(wellFormed(moment)).toBe(moment);
});

test('drops what a field never holds, at any depth', () => {
  const foreign = JSON.parse(`{
    "id": {}, "__proto__": { "photo": "/etc/passwd" }, "text": { "toString": 1 }, "title": 5, "notes": "birth\\u202Eday", "photo": ["/etc/passwd"],
    "tags": ["gran", {}, null], "updatedAt": "now", "item": { "text": [], "due": "2026-01-13" }, "growth": [],
    "_at": { "text": "now", "folderId": 5 },
    "child": { "photoData": "\\\\\\\\stranger\\\\share\\\\x.png" },
    "origPhoto": "/a.jpg", "poster": "https://stranger.example/x.png", "person": { "photo": "HTTP://stranger.example" },
    "imgs": ["https://stranger.example/x.png", "data:image/png;base64,AA=="],
    "endless": ${'['.repeat(5000)}${']'.repeat(5000)}
  }`) as object;
  const sound = wellFormed(foreign);
  expect(sound).toEqual({
    title: '5',
    notes: 'birthday',
    tags: ['gran'],
    item: { due: '2026-01-13' },
    _at: { folderId: 5 },
    child: {},
    origPhoto: '/a.jpg',
    person: {},
    imgs: ['data:image/png;base64,AA=='],
  });
  expect(Object.getPrototypeOf(sound)).toBe(Object.prototype);
});

test('null is a blank where phones write it for one, and stays where it says something', () => {
  const op = {
    person: { id: 'p', name: 'Nan', email: null, mobile: null, kids: null, dob: null },
    item: { id: 'n', text: null, was: null, photo: null, folderId: null },
    container: { id: 'c', name: null, icon: '🛒' },
    child: { id: 'k', name: null },
    rule: { email: 'a@school.example', child: 'Ava' },
    folderId: null,
  };
  expect(wellFormed(op)).toEqual({
    person: { id: 'p', name: 'Nan', email: '', mobile: '', kids: [], dob: null },
    item: { id: 'n', text: '', photo: null, folderId: null },
    container: { id: 'c', icon: '🛒' },
    child: { id: 'k', name: null },
    rule: { email: 'a@school.example', child: 'Ava' },
    folderId: null,
  });
});

test('an id that is a number becomes the text by which other records name it', () => {
  const op = { id: 7, kidId: 3, item: { id: 5, listId: 4, calEventId: 7 }, ids: [7, 'a'], byWeekday: [1, 2] };
  expect(wellFormed(op as object)).toEqual({
    id: '7',
    kidId: '3',
    item: { id: '5', listId: '4', calEventId: '7' },
    ids: ['7', 'a'],
    byWeekday: [1, 2],
  });
});

test('a list keeps its records when others in it are none', () => {
  expect(wellFormedList([null, 'x', { id: 'a' }] as object[])).toEqual([{ id: 'a' }]);
  expect(wellFormedList({ id: 'a' } as unknown as object[])).toEqual([]);
});
