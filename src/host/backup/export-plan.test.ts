import { expect, test } from 'vitest';
import { indexHtml } from './export-index';
import { buildPlan, type PlanInput } from './export-plan';
import { humanName, sanitize, stampParts } from './readable-names';
import { msOf } from './records';
import { relKey } from '../core/rel-key';

const noon = (day: number, minute = 0, second = 0) => +new Date(2019, 5, day, 12, minute, second);
const file = (rel: string, mtimeMs = noon(30), size = 0) => ({ rel, size, mtimeMs });
const names = async (input: PlanInput) =>
  Object.fromEntries((await buildPlan(input)).entries.map(({ rel, dated }) => [rel, dated]));

test('a time is read in every form that the records hold', () => {
  const at = '2019-06-14T08:55:00.000Z';
  expect([at, Date.parse(at), `${Date.parse(at)}`].map(msOf)).toEqual(Array(3).fill(Date.parse(at)));
  expect(msOf('-86400000')).toBe(-86400000);
  expect(['', 'photo 3', '2019-99-01', Infinity, 1e300, undefined, null, {}].map(msOf)).toEqual(
    Array(8).fill(0),
  );
});

test.each([
  ['Fun day...', 'Fun day'],
  ['...', ''],
  [' a/b:\n"c"?  ', 'a-b- -c--'],
  ['nul', 'nul_'],
  [`${'a'.repeat(35)} ${'b'.repeat(24)}`, `${'a'.repeat(35)}…`],
  [`${'a'.repeat(10)} ${'b'.repeat(49)}`, `${'a'.repeat(10)} ${'b'.repeat(37)}…`],
  [`${'a'.repeat(47)}🏖️ at the beach`, `${'a'.repeat(47)}…`],
])('the caption %j names a file as %j', (caption, name) => {
  expect(sanitize(caption)).toBe(name);
  expect(humanName(stampParts(noon(14)), name, 'JPG')).toBe(`2019-06-14 1200${name && ` — ${name}`}.jpg`);
});

test('photos of one minute never meet on one name, whatever its letters’ case', async () => {
  const taken = [noon(1), noon(1, 0, 5), noon(1, 0, 5), noon(1, 0, 7)];
  const events = taken.map((at, i) => ({
    ts: new Date(at).toISOString(),
    text: i < 3 ? 'Swim' : 'SWIM',
    photo: `${i}.jpg`,
  }));
  const dir = '2019/2019-06 June';
  expect(await names({ events, files: taken.map((_, i) => file(`${i}.jpg`)) })).toEqual({
    '0.jpg': `${dir}/2019-06-01 1200 — Swim.jpg`,
    '1.jpg': `${dir}/2019-06-01 120005 — Swim.jpg`,
    '2.jpg': `${dir}/2019-06-01 120005 — Swim (2).jpg`,
    '3.jpg': `${dir}/2019-06-01 120007 — SWIM.jpg`,
  });
});

test('every record tells what it knows of a file, and what nobody knows comes from the file', async () => {
  const home = 'C:\\Users\\Mia\\kinhaven-data\\archive\\';
  const plan = await buildPlan({
    folders: [{ id: 'f', name: 'Beach', icon: '🏖️' }, null, { name: 'Nobody’s' }],
    people: [{ id: 'k', name: 'Ava' }, { name: 'Nobody' }],
    events: [
      { ts: new Date(noon(3)).toISOString(), photo: `${home}a.jpg` },
      {
        ts: new Date(noon(9)).toISOString(),
        photo: '/x/kinhaven-data/archive/a.jpg',
        text: 'Sand',
        kidId: 'k',
        folderId: 'f',
      },
      { ts: 'then', text: 'First word', kidId: 'k' },
      { ts: new Date(noon(9)).toISOString(), photo: 1, video: 'gone.mp4', poster: 'gone.poster.jpg' },
      'odd',
    ],
    letters: {
      folders: { b: { id: 'b', name: 'Birthdays' } },
      items: {
        1: {
          kind: 'card',
          from: 'Nana',
          folderId: 'b',
          photo: 'file:///x/kinhaven-data/archive/a%20card.png',
          createdAt: noon(5),
        },
        2: { photo: '1' },
      },
    },
    archiveIndex: { x: { dest: '/y/kinhaven-data/archive/imported/i.jpg', ts: noon(6) } },
    files: [
      'a.jpg',
      'a card.png',
      'imported/i.jpg',
      'shutter.jpg',
      'late.jpg',
      'v.poster.jpg',
      '._a.jpg',
      'note.pdf',
      // Soups, faces and what lay over a photo are no photos of the timeline.
      'carried/soup.jpg',
      'imports/Snapchat_History/2024/2024-07-07_6dec-main-overlay.png',
    ]
      .map((name) => file(`archive/${name}`))
      .concat(file('archive/never.jpg', 0), file('shares/happy-birthday-nana-1.png')),
    embeddedDate: (rel) => (rel.endsWith('shutter.jpg') ? noon(7) : null),
  });
  expect(
    plan.entries.map(({ rel, takenMs, caption, person, folder }) => [rel, takenMs, caption, person, folder]),
  ).toEqual([
    ['archive/a.jpg', noon(3), 'Sand', 'Ava', '🏖️ Beach'],
    ['archive/a card.png', noon(5), 'Card from Nana', '', 'Letters & cards · Birthdays'],
    ['archive/imported/i.jpg', noon(6), '', '', ''],
    ['archive/shutter.jpg', noon(7), '', '', ''],
    ['archive/late.jpg', noon(30), '', '', ''],
  ]);
  expect(plan.notes).toEqual([{ ts: 0, title: '', text: 'First word', person: 'Ava', folder: '' }]);
  expect(plan.missing.map(({ rel }) => rel)).toEqual(['1', 'gone.mp4']);
  expect(plan.stats).toEqual({
    media: 5,
    withCaption: 2,
    undated: 1,
    duplicates: 0,
    missing: 2,
    notes: 1,
    years: 1,
  });
  expect(relKey('/a/b.jpg')).toBe('a/b.jpg');
});

test('of one photo the copy that a record names stays, else the earliest; without a digest all stay', async () => {
  const files = ['a', 'b', 'c', 'd', 'e', 'f', 'g'].map((name, i) => file(`${name}.jpg`, noon(20 - i), 9));
  const same: Record<string, string> = { a: 'X', b: 'X', c: 'X', d: 'Y', e: 'Y' };
  const plan = await buildPlan({
    files,
    events: [{ photo: 'b.jpg', ts: noon(1) }],
    async hashOf(rel) {
      if (rel === 'g.jpg') throw new Error('unreadable');
      return same[rel[0]!] ?? '';
    },
  });
  expect(plan.dropped.map(({ rel, dupOf }) => [rel, dupOf])).toEqual([
    ['a.jpg', 'b.jpg'],
    ['c.jpg', 'b.jpg'],
    ['d.jpg', 'e.jpg'],
  ]);
  expect(plan.entries.map(({ rel }) => rel)).toEqual(['b.jpg', 'g.jpg', 'f.jpg', 'e.jpg']);
});

test('of an edited photo the untouched one bears its words too, and what was replaced is left out', async () => {
  const id = '0f3a9c1e-5b21';
  const last = 'edited-0f3a9c1e-1767225600002.jpg';
  const events = [
    { id, ts: new Date(noon(2)).toISOString(), text: 'Swim', photo: last, origPhoto: 'phone-a.jpg' },
    { id: 'away', photo: 1 },
  ];
  const files = [
    last,
    'phone-a.jpg',
    'edited-0f3a9c1e-1767225600001.jpg',
    `phone-${id}-px-1.jpg`,
    `phone-${id}-ed.jpg`,
    // Nothing better is here.
    'phone-away-px.jpg',
    'edited-1999.jpg',
  ];
  expect(await names({ events, files: files.map((name) => file(name)) })).toEqual({
    [last]: '2019/2019-06 June/2019-06-02 1200 — Swim.jpg',
    'phone-a.jpg': '2019/2019-06 June/2019-06-02 1200 — Swim (original).jpg',
    'edited-1999.jpg': '2019/2019-06 June/2019-06-30 1200.jpg',
    'phone-away-px.jpg': '2019/2019-06 June/2019-06-30 120000.jpg',
  });
});

test('what was written without a picture says who it is about, and what was measured', async () => {
  const ts = new Date(noon(3)).toISOString();
  const { notes, entries } = await buildPlan({
    parents: { admin: 'Mia' },
    people: [{ id: 'k', name: 'Ava' }],
    events: [
      { ts, type: 'medicine', kidId: 'adult:admin', text: 'Ibuprofen 400 mg given' },
      {
        ts,
        title: 'Check-up',
        kidId: 'k',
        growth: { weight: '8.4', height: '71' },
        nextDue: new Date(2019, 8, 1, 12).toISOString(),
      },
      { ts, photo: 'pass.jpg', vaccine: 'MMR', text: 'At the doctor’s' },
      { ts, text: 'For later', lcItemId: 'filed' },
    ],
    letters: {
      items: {
        a: { id: 'a', from: 'Nana', text: 'Dear Ava', kidId: 'k', createdAt: noon(4) },
        b: { id: 'b', subject: 'Birthday', photo: 'card.jpg', createdAt: noon(5) },
        filed: { id: 'filed', text: 'For later', createdAt: noon(6) },
      },
    },
    files: ['pass.jpg', 'card.jpg'].map((name) => file(name)),
  });
  expect(notes.map(({ title, text, person }) => [title, text, person])).toEqual([
    ['', 'Ibuprofen 400 mg given', 'Mia'],
    ['Check-up', '8.4 kg · 71 cm · 📅 next: 2019-09-01', 'Ava'],
    ['', 'For later', ''],
    ['Letter from Nana', 'Dear Ava', 'Ava'],
  ]);
  expect(entries.map(({ caption }) => caption)).toEqual(['At the doctor’s\n💉 MMR', 'Birthday']);
});

test('a scan without words bears its title, and a document is found from what was written of it', async () => {
  const ts = new Date(noon(3)).toISOString();
  const attachment = (path: string) => ({ path });
  const { notes, entries } = await buildPlan({
    events: [
      { ts, title: 'X-ray', photo: 'scan.jpg', attachment: attachment('scan.jpg') },
      { ts, title: 'Dentist', text: 'All teeth are fine', photo: 'teeth.jpg' },
      { ts, title: 'Blood test', photo: '', attachment: attachment('/x/kinhaven-data/archive/blood #2.pdf') },
      { ts, type: 'document', text: 'Camp form', photo: 'form.pdf' },
      { ts, type: 'document', text: 'Lost', photo: 'lost.pdf' },
    ],
    files: ['scan.jpg', 'teeth.jpg', 'archive/blood #2.pdf', 'form.pdf'].map((name) => file(name)),
  });
  expect(entries.map(({ name }) => name)).toEqual([
    '2019-06-03 1200 — All teeth are fine.jpg',
    '2019-06-03 1200 — X-ray.jpg',
  ]);
  expect(notes.map(({ title, text, document }) => [title || text, document])).toEqual([
    ['Blood test', 'archive/blood #2.pdf'],
    ['Camp form', 'form.pdf'],
    ['Lost', undefined],
  ]);
  expect(indexHtml({ notes })).toContain(
    '<b>Blood test</b><br><a href="kinhaven-data/archive/blood%20%232.pdf">blood #2.pdf</a>',
  );
});

test('the page holds the family’s words as text and links to every file', () => {
  const at = (year: number, day: number) => +new Date(year, 5, day, 12);
  const entry = { rel: '', person: 'Ava', folder: '', caption: '', name: 'a.jpg', dated: '2019/a #1?.jpg' };
  const page = indexHtml({
    entries: [
      { ...entry, takenMs: at(2019, 3), caption: '<script>"hi"&' },
      { ...entry, takenMs: at(2019, 20), name: 'b.MOV', href: 'kinhaven-data/é.mov' },
      { ...entry, takenMs: at(2020, 1) },
    ],
    notes: [{ ts: at(2019, 4), title: 'Dentist', text: 'one\ntwo', person: '', folder: '' }],
    meta: { years: 2, familyName: 'The <b>Millers' },
  });
  expect(page).toContain('<title>The &lt;b&gt;Millers — archive</title>');
  expect(page).toContain('3 photos and videos across 2 years, with the words');
  expect(page).toContain('alt="&lt;script&gt;&quot;hi&quot;&amp;"');
  expect(page).toContain('<a href="Photos%20by%20date/2019/a%20%231%3F.jpg">');
  expect(page).toContain('<a href="kinhaven-data/%C3%A9.mov">▶</a>');
  expect(page).toContain('<b>Dentist</b><br>one<br>two</td>');
  expect(page).not.toMatch(/<script|Exported/);
  expect([...page.matchAll(/<h2>(June \d+)/g)].map(([, month]) => month)).toEqual(['June 2020', 'June 2019']);
  expect(indexHtml({})).toContain('No photos or videos in this export yet.');
});
