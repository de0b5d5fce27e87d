import { describe, expect, test } from 'vitest';
import { KinhavenCensus, type Census } from './index';

const { censusOf, compareCensus, formatReport, _fp } = KinhavenCensus;

/** A family of which every class was counted. */
const family = {
  events: [
    { id: 'm1', type: 'photo', text: 'Beach day', photo: '/archive/a.jpg', ts: '2026-01-02' },
    { id: 'm2', type: 'quote', text: 'Why?' },
  ],
  calendar: { events: [{ id: 'e1', title: 'Dentist' }], deleted: [{ id: 'e0', at: 5 }] },
  people: [{ id: 'p1', name: 'Nana' }],
  family: [{ id: 'k1', name: 'Mia' }],
  newsletters: [],
  lettersCards: { items: { c1: { id: 'c1', text: 'Dear Mia' } }, folders: {} },
  memory: { senderRules: { 'school@a.example': { folderId: 'f1', hitCount: 3 } } },
  config: {
    folders: [{ id: 'f1', name: 'School' }],
    folderVisibility: { f1: { visibility: 'family', parentIds: [] } },
    emailTriage: { r1: { d: 5 } },
    healthShare: { k1: 'shared' },
  },
};
const options = {
  inbox: [{ id: 'i1' }, { id: 'i2' }],
  lists: { todo: { items: [{ id: 't1', text: 'Shoes' }] } },
  view: 'authority',
  account: 'a1',
  device: 'desktop-123456',
  app: 'Kinhaven 1.0',
};
const count = (document: object = family, more: object = {}): Census =>
  censusOf(document, { ...options, ...more });
const report = (before: unknown, after: unknown) => formatReport(compareCensus(before, after), before, after);

describe('fingerprints', () => {
  test('come out the same on every device, to the character', () => {
    const moment = {
      id: 'm1',
      done: true,
      kidId: null,
      meta: { a: ['x'], b: 'yz', c: { d: 1 } },
      n: 2.5,
      photo: '/archive/a.jpg',
      tags: ['p1', 'p2'],
      text: ' Beach day ',
      type: 'photo',
      _role: 'admin',
    };
    expect(count({ events: [moment] }).classes['moment:photo']).toEqual({
      n: 1,
      items: { m1: '9489cd50' },
      fields: ['__id__', '_role', 'done', 'id', 'kidId', 'meta', 'n', 'photo', 'tags', 'text', 'type'],
      notCompared: ['_role'],
    });
    expect([_fp([]), _fp(['at=5;']), _fp(['kidId=∅;'])]).toEqual(['811c9dc5', '9574b90f', '9a7d8ed1']);
    expect(censusOf({ memory: { senderRules: { a: {} } } }).classes['memory:senderRules']?.items).toEqual({
      a: '811c9dc5',
    });
  });

  const same = (field: string, a: unknown, b: unknown) => {
    const [one, other] = [a, b].map(
      (value) => censusOf({ people: [{ id: 'p1', [field]: value }] }).classes.people?.items.p1,
    );
    return one === other;
  };
  test.each([
    ['text', 'Beach', 'Shore', true],
    ['text', 'Beach', '\u00a0 Beach\ufeff\n\u0085', true],
    ['text', 'Beach', '', false],
    ['photo', '/archive/a.jpg', 1, true],
    ['photo', '/archive/a.jpg', '', false],
    ['kidName', 'Mia', 'Emilia', true],
    ['count', -0, 0, true],
    ['count', 1e21, 1e-7, false],
    ['kids', [{ name: 'Mia' }], ['Leo'], true],
    ['place', { at: { x: 1 } }, { at: { y: 'north' } }, true],
    ['place', { at: 1 }, { at: 2 }, false],
  ])('%s: %j and %j', (field, a, b, expected) => {
    expect(same(field, a, b)).toBe(expected);
  });
});

describe('a census', () => {
  test('tells what was never counted from what is empty', () => {
    const { classes, media, view, host, at } = censusOf();
    expect({ media, view, host, at }).toEqual({ media: {}, view: 'unknown', host: 'unknown', at: 0 });
    expect(Object.entries(classes).map(([name, { absent, why }]) => [name, absent, why])).toEqual([
      ['moment:*', true, 'no events array in the document'],
      ['calendar:events', true, 'no calendar in the document'],
      ['people', true, 'not supplied by this host'],
      ['family', true, 'not supplied by this host'],
      ['newsletters', true, 'not supplied by this host'],
      ['letters:items', true, 'not supplied by this host'],
      ['folders', true, 'no config.folders in the document'],
      ['tomb:folders', true, 'not supplied by this host'],
      ['tomb:people', true, 'not supplied by this host'],
      ['inbox', true, 'not supplied by this host'],
      ['config:emailTriage', true, 'no config in the document'],
      ['config:healthShare', true, 'no config in the document'],
      ['memory:senderRules', true, 'no memory in the document'],
      ['list:*', true, 'no list document supplied'],
    ]);
    expect(censusOf({ events: [] }).classes['moment:(none)']).toEqual({ n: 0, items: {}, fields: [] });
  });

  test('counts rows without an id, and ids that come twice', () => {
    const people = [{ id: 'p1', at: 1 }, { id: 'p1' }, { name: 'Al' }, { id: 7 }, { id: '__proto__' }];
    const { n, items, fields, dupes, unkeyed } = censusOf({ people }).classes.people!;
    expect({ n, fields, dupes, unkeyed }).toEqual({
      n: 5,
      fields: ['__id__', 'at', 'id', 'name'],
      dupes: ['p1'],
      unkeyed: 1,
    });
    expect(Object.keys(items)).toEqual(['7', 'p1', '__proto__']);
    expect(items.p1).toBe(_fp(['id=#2;']));
  });

  test('reads tombstones and lists in the shapes of computer and phone', () => {
    const deleted = (store: unknown) =>
      censusOf({ calendar: { events: [], deleted: store } }).classes['calendar:deleted'];
    expect(deleted([{ id: 'e1', at: 5 }])).toEqual({
      n: 1,
      items: { e1: '9574b90f' },
      fields: ['__id__', 'at'],
    });
    expect(deleted({ e1: 5 })).toEqual(deleted([{ id: 'e1', at: 5 }]));
    expect(deleted({ e1: true })?.items).toEqual({ e1: _fp(['at=1;']) });

    const lists = {
      todo: { items: [{ id: 't1' }], byId: { l1: {} }, version: 2 },
      notes: [{ id: 'n1' }],
      _written: { n1: { 'No nuts': 5 } },
      v: 1,
    };
    const { classes } = censusOf({}, { lists });
    expect(Object.keys(classes).filter((name) => name.startsWith('list:'))).toEqual([
      'list:notes',
      'list:todo:byId',
      'list:todo:items',
    ]);
  });

  test('lists a folder with who sees it', () => {
    const folders = (visibility: object) =>
      censusOf({
        config: { folders: [{ id: 'f1' }, 'Old'], folderVisibility: { f1: visibility } },
      }).classes.folders!.items;
    const shared = folders({ visibility: 'family', parentIds: [] });
    expect(Object.keys(shared)).toEqual(['f1', 'Old']);
    expect(folders({ visibility: 'custom', parentIds: [] })).toEqual(shared);
    expect(folders({ visibility: 'family', parentIds: ['p1'] })).not.toEqual(shared);
  });

  test('names the media that each moment owes, and where they were seen', () => {
    const events = [
      { id: 'm1', photo: 1, photoEdited: true, ts: 'then', scope: 'private' },
      { id: 'm2', video: 1 },
      { id: 'm3', video: 1, poster: 'p.jpg' },
      { id: 'm4', text: 'no media' },
    ];
    const mediaWhere = ({ id }: { id: string }) => {
      if (id === 'm3') throw new Error('disk is gone');
      return id === 'm1' ? { disk: true } : undefined;
    };
    expect(censusOf({ events }, { mediaWhere }).media).toEqual({
      m1: {
        t: 'photo',
        ts: 'then',
        scope: 'private',
        ed: 1,
        needs: ['m1', 'm1-px', 't-m1', 'm1-ed'],
        where: { disk: true },
      },
      m2: { t: 'video', ts: 0, scope: 'shared', ed: 0, needs: ['m2'] },
      m3: {
        t: 'video',
        ts: 0,
        scope: 'shared',
        ed: 0,
        needs: ['m3', 't-m3'],
        where: { error: 'disk is gone' },
      },
    });
  });
});

describe('two censuses', () => {
  test('of a family that came through whole', () => {
    expect(
      report(count(), count(family, { at: Date.UTC(2026, 0, 2), app: '', host: 'phone', device: '' })),
    ).toBe(
      `BEFORE: Kinhaven 1.0 · view=authority · account a1 · device desktop-
AFTER : phone · view=authority · account a1 · device — · 2026-01-02T00:00:00.000Z

PER TYPE — in → out   in    out   lost  new   chg
  calendar:deleted      1    1    0    0    0 ✓
  calendar:events       1    1    0    0    0 ✓
  config:emailTriage    1    1    0    0    0 ✓
  config:healthShare    1    1    0    0    0 ✓
  family                1    1    0    0    0 ✓
  folders               1    1    0    0    0 ✓
  inbox                 2    2    0    0    0 ✓
  letters:folders       0    0    0    0    0 ✓
  letters:items         1    1    0    0    0 ✓
  list:todo:items       1    1    0    0    0 ✓
  memory:senderRules    1    1    0    0    0 ✓
  moment:photo          1    1    0    0    0 ✓
  moment:quote          1    1    0    0    0 ✓
  newsletters           0    0    0    0    0 ✓
  people                1    1    0    0    0 ✓
  tomb:folders          0    0    0    0    0 ✓
  tomb:people           0    0    0    0    0 ✓

MEDIA MANIFEST — 1 ids in, 1 out
      every id in survived, at the same tier ✓

  ⚠️ Where the bytes ARE is only as good as what each host looked at.
     A census with no \`where\` did not look — that is not "the bytes are gone".
     Join this against R2 (tools/reconcile --r2) before believing an archive is complete.

  This report cannot see: a caption edited to a different string of the
  same length. Everything else that could be lost is named above.

VERDICT: RECONCILED ✓`,
    );
  });

  test('of a family that never had any mail, or decided about its health records', () => {
    const { emailTriage: _, healthShare: __, ...config } = family.config;
    const quiet = count({ ...family, config }, { inbox: [] });
    expect(compareCensus(quiet, quiet).ok).toBe(true);
    // What it had and has no more is lost all the same.
    expect(
      compareCensus(count(), quiet).classes.find(({ name }) => name === 'config:emailTriage')?.lost,
    ).toEqual(['r1']);
  });

  test('of a family that lost something', () => {
    const [beach, quote] = family.events;
    const after = {
      ...family,
      events: [
        { ...beach, photoEdited: true },
        { id: 'm3', type: 'quote' },
      ],
      people: [{ id: 'p1' }, { id: 'p1' }],
      newsletters: undefined,
    };
    const before = count({ ...family, events: [beach, { ...quote, photo: 1 }] });
    const now = count(after, { mediaWhere: () => ({}), dryRun: 'folded on the desktop' });
    const lines = report(before, now).split('\n');
    const box = lines.slice(3, 10);
    expect(box).toEqual([
      `╭─ ⚠️  DRY RUN — NOT A DEVICE ${'─'.repeat(45)}`,
      '│  AFTER : folded on the desktop',
      '│  No phone ran, no op replayed, no byte moved. A green here means the',
      '│  SHAPES line up — it is a pre-flight, and it does not retire the',
      '│  rehearsal on the testing account or the window itself.',
      `╰${'─'.repeat(74)}`,
      '',
    ]);
    expect([box[0]?.length, box[5]?.length]).toEqual([75, 75]);
    const end = lines.indexOf('  ⚠️ Where the bytes ARE is only as good as what each host looked at.');
    expect(lines.slice(lines.indexOf('') + 1, end).filter((line) => line.endsWith(' ✗'))).toEqual([
      '  moment:photo          1    1    0    0    1 ✗',
      '  moment:quote          1    1    1    1    0 ✗',
      '  newsletters           0    0    0    0    0 ✗',
      '  people                1    2    0    0    1 ✗',
    ]);
    expect(lines.slice(lines.indexOf('  moment:photo'), end)).toEqual([
      '  moment:photo',
      '      ·   field added by the flip: photoEdited  (benign denormalisation? add it to HOST_SHAPE in census WITH a reason)',
      '      CHANGED  m1',
      '  moment:quote',
      '      ⚠️  FIELD DROPPED by the flip: photo, text  ← read this before the id list; one dropped field changes every row',
      '      LOST     m2',
      '      new      m3   (advisory — a capture during the window is legitimate)',
      '  newsletters',
      '      ⚠️  AFTER: not supplied by this host',
      '  people',
      '      ⚠️  AFTER holds duplicate ids: p1',
      '      ⚠️  FIELD DROPPED by the flip: name  ← read this before the id list; one dropped field changes every row',
      '      CHANGED  p1',
      '',
      'MEDIA MANIFEST — 2 ids in, 1 out',
      '      LOST     m2   (photo)',
      '      RETIER   m1   photo/ed0 → photo/ed1',
      '      NOWHERE  m1   the AFTER host can see no copy of these bytes',
      '',
    ]);
    expect(lines.at(-1)).toBe('VERDICT: NOT RECONCILED — 8 discrepancy(ies) above');
  });

  test('name what is new, and what a host no longer keeps, without blocking', () => {
    const before = count();
    const after = count(
      { ...family, people: [...family.people, { id: 'p2', name: 'Al' }] },
      {
        inbox: [{ id: 'i2' }],
        inboxWindowed: 'the last 30 days',
        mediaWhere: () => ({}),
        mediaWhereIsCache: true,
      },
    );
    const lines = report(before, after).split('\n');
    expect(lines).toContain('  inbox                 2    1    0    0    0 ⓘ');
    expect(lines).toContain('  people                1    2    0    1    0 +');
    const from = lines.indexOf('  inbox');
    expect(lines.slice(from, from + 3)).toEqual([
      '  inbox',
      '      ⓘ   1 present BEFORE and not AFTER — advisory, not a loss: the last 30 days',
      '      outside  i1',
    ]);
    expect(lines).toContain('  ⚠️⚠️ THE MEDIA QUESTION IS NOT ANSWERED ABOVE. The AFTER host keeps a');
    expect(lines.at(-1)).toBe(
      'VERDICT: RECONCILED ✓  (1 new item(s) during the window — named above, advisory)',
    );
  });

  test('a class that one of them never counted blocks', () => {
    const { lists: _, ...withoutLists } = options;
    const { classes, ok } = compareCensus(count(), censusOf(family, withoutLists));
    expect(
      classes.filter(({ blocking }) => blocking > 0).map(({ name, problems }) => [name, problems]),
    ).toEqual([
      [
        'list:*',
        [
          'class absent from the BEFORE census — this host never counted it',
          'AFTER: no list document supplied',
        ],
      ],
      ['list:todo:items', ['class absent from the AFTER census — this host never counted it']],
    ]);
    expect(ok).toBe(false);
  });

  test('that can never be compared', () => {
    expect(report(count(family, { view: 'projection' }), count(family, { account: 'a2' }))).toBe(
      `BEFORE: Kinhaven 1.0 · view=projection · account a1 · device desktop-
AFTER : Kinhaven 1.0 · view=authority · account a2 · device desktop-

VERDICT: UNSOUND — this pair cannot be reconciled, and no count below would mean anything.
  · before: view=projection — only an AUTHORITY census can be reconciled. A projection is a capped read-model of somebody else's archive, so a shrink is not evidence of loss and a match is not evidence of success.
  · accounts differ (a1 → a2) — the flip keeps accountId, so two accounts means these are two different families, not two moments in one family's life.

  The sound comparison for the flip is DESKTOP BEFORE → PHONE AFTER:
  both sides authority, both sides the whole family.`,
    );
    expect(compareCensus(null, { ...count(), v: 2, account: '' }).unsound).toEqual([
      'before: not a census',
      'after: census format v2, this tool speaks v1',
    ]);
    expect(report(null, undefined)).toMatch(/^BEFORE: —\nAFTER : —\n\nVERDICT: UNSOUND/);
  });
});
