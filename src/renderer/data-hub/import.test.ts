// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { FoundImport, ImportedItem, IngestResult } from '../../shared/bridge/import-data';
import type { Moment } from '../../shared/document';
import { fakeBridge, type FakeBridge } from '../core/fake-bridge';
import { state } from '../core/state';
import { _sync } from '../core/sync-state';
import { joinHub } from './fake-hub';
import { putImportAway, rereadImportCaptions } from './import-run';
import { backToDataHub, openImportSource } from './view';

const takeout: FoundImport = {
  kind: 'zip',
  path: '/d/takeout.zip',
  name: 'takeout "1".zip',
  guess: 'google',
  mtimeMs: 2,
  sizeBytes: 2_100_000_000,
};
const others: FoundImport[] = [
  { kind: 'zip', path: '/d/school.zip', name: 'school.zip', guess: null, mtimeMs: 1, sizeBytes: 412_000_000 },
  { kind: 'folder', path: '/d/beach', name: 'beach', guess: null, mtimeMs: 0, sizeBytes: 0 },
];

let bridge: FakeBridge;
let diskTakes: boolean;
let found: FoundImport[];
/** Imports that a parent may have sent to the family. */
let sent: object[];
let ingest: () => IngestResult | Promise<IngestResult>;

beforeAll(joinHub);
beforeEach(async () => {
  document.body.innerHTML =
    '<main id="mainview"><section id="view-data" class="view"></section></main><p id="toast"></p>';
  [diskTakes, found, sent] = [true, [takeout], []];
  bridge = fakeBridge({
    'storage:set': () => diskTakes,
    'import:scan-downloads': () => ({ ok: true, items: found }),
    'import:inspect': () => ({ ok: true, kind: 'zip', path: takeout.path, name: takeout.name, sizeBytes: 9 }),
    'import:ingest': () => ingest(),
    'import:reread-captions': () => ({
      ok: true,
      tried: 1,
      captionsRead: 1,
      captionsUnread: 0,
      stoppedEarly: false,
      captionFilled: ['/a/1.jpg', '/a/2.jpg'].map((path) => ({
        path,
        caption: 'Read later',
        captionFrom: 'ocr' as const,
      })),
    }),
    'import:cloud-run': () => ({ ok: false, error: 'Relay not paired' }),
    'import:cloud-size': () => ({ ok: false, error: 'Relay not paired' }),
    'import:cloud-status': ({ runId }) => ({ ok: !runId, runs: sent }) as never,
    'backup:destinations': () => ({ ok: true, destinations: [], archiveBytes: 0 }),
  });
  Object.assign(state, { view: 'data', config: { onboard: {} }, events: [], listOps: [] });
  _sync.relay = { paired: true, url: '', account: '' };
  await putImportAway();
});

const text = (selector: string): string =>
  document.querySelector(selector)?.textContent.replace(/\s+/g, ' ').trim() ?? '';
const click = (selector: string): void => document.querySelector<HTMLElement>(selector)!.click();
const sees = (selector: string, words: string) => vi.waitFor(() => expect(text(selector)).toContain(words));

const photo = (at: number, more: Partial<ImportedItem> = {}): ImportedItem => ({
  eventId: `e${at}`,
  path: `/a/${at}.jpg`,
  name: `${at}.jpg`,
  takenAt: Date.UTC(2015, 4, at),
  kind: 'photo',
  poster: null,
  caption: '',
  captionFrom: null,
  origName: `IMG_${at}.jpg`,
  datePrecision: 'second',
  dateFrom: 'embedded',
  overlay: null,
  ...more,
});

const brought = (items: ImportedItem[], more: object = {}): IngestResult => ({
  ok: true,
  added: items.length,
  skipped: 0,
  failed: 0,
  capped: false,
  scanned: items.length,
  accessories: 0,
  captionsRead: 0,
  captionsUnread: 0,
  items,
  ...more,
});

async function choose(source = 'google'): Promise<void> {
  openImportSource(source);
  click('#importScanBtn');
  await vi.waitFor(() => click('[data-do=useFoundImport]'));
  await sees('#importPickResult', 'Ready to bring');
}

async function bringIn(answer: IngestResult): Promise<void> {
  ingest = () => answer;
  await choose();
  click('#importGoBtn');
  await vi.waitFor(() => expect(document.querySelector('#importGoBtn:disabled')).toBeNull());
}

test('who brings photos into a folder that phones see hears that they go there', async () => {
  state.config.folders = [{ id: 'g', name: 'Google Photos' }];
  await choose();
  expect(text('#importPickResult')).toContain('Phones see that folder');
  state.config.folderReach = { g: 'local' };
  await choose();
  expect(text('#importPickResult')).toContain('That folder stays on this computer');
});

test('a running import shows wherever the parent looks, and no other begins meanwhile', async () => {
  let finish!: (answer: IngestResult) => void;
  ingest = () => new Promise((done) => (finish = done));
  found = [...others, takeout];
  openImportSource('google');
  click('#importScanBtn');
  await sees('#importFound', 'Other things I found');
  expect(text('#importFound')).toMatch(
    /^🌈 takeout "1".zip ZIP file · 2.1 GB · 🌈 looks like Google Photos Use this ✓ Other things I found 📦 school.zip ZIP file · 412 MB Use this ✓ 📁 beach Folder Use this ✓$/,
  );
  click('[data-do=useFoundImport]');
  await sees('#importPickResult', 'Ready to bring everything into 📁 Google Photos');
  expect(state.config.folderReach).toEqual({ [state.config.folders!.at(-1)!.id]: 'local' });
  click('#importGoBtn');
  await sees('#importProg', 'Starting…');
  bridge.emit('import:progress', { phase: 'copy', done: 1500, total: 3000, added: 1480, skipped: 20 });
  backToDataHub();
  expect(text('#importProg')).toBe('📥 Bringing them in… 1,500 of 3,000 · skipped 20 already saved');

  openImportSource('facebook');
  expect(text('.find')).toContain('Your photos from Google Photos are still coming in.');
  expect(document.querySelectorAll('.find .button:not(:disabled)')).toHaveLength(0);
  state.view = 'timeline';
  finish(brought([photo(1)]));
  await vi.waitFor(() => expect(state.events).toHaveLength(1));
  await sees('#toast', 'Imported 1 item ✓');
  openImportSource('google');
  expect(text('#importProg')).toContain(
    '1 brought in. They’re in 📁 Google Photos, dated by when they were taken.',
  );
  expect(text('#importProg')).toContain('💻 They stay on this computer — nothing has been uploaded.');
  expect([document.querySelector('#importGoBtn'), state.config.onboard]).toEqual([null, { import: true }]);
});

test('photos and clips become moments of their folder', async () => {
  await bringIn(
    brought([
      photo(1, { caption: 'First steps', captionFrom: 'sidecar' }),
      photo(2, { kind: 'video', path: '/a/2.mp4', poster: '/a/2.poster.jpg', eventId: '' }),
    ]),
  );
  const { id: folderId } = state.config.folders!.at(-1)!;
  const all = { folderId, folderOnly: true, source: 'import', kidId: null, newsletterExclude: true };
  expect(state.events).toEqual([
    expect.objectContaining({
      ...all,
      id: 'e1',
      ts: '2015-05-01T00:00:00.000Z',
      type: 'photo',
      photo: '/a/1.jpg',
      text: 'First steps',
      captionFrom: 'sidecar',
      origName: 'IMG_1.jpg',
    }),
    expect.objectContaining({
      ...all,
      type: 'video',
      video: '/a/2.mp4',
      poster: '/a/2.poster.jpg',
      text: '',
    }),
  ]);
  expect(state.events[1]).not.toHaveProperty('photo');
});

const unread = {
  manifests: [],
  entries: 3,
  matched: 1,
  unmatchedEntries: 1,
  unmatchedSample: ['IMG_2231.jpg'],
  unparseable: [
    { rel: 'a.json', why: '' },
    { rel: 'b.json', why: '' },
  ],
  htmlOnly: ['facebook'] as never[],
  any: true,
};

test.each<[string, IngestResult, string[], string | undefined]>([
  [
    'with notes',
    brought([photo(1), photo(2)], {
      skipped: 1204,
      failed: 3,
      capped: true,
      accessories: 1,
      captionsRead: 2,
      captionsUnread: 1,
      indexLost: true,
      unread,
      undated: { count: 2, mayCome: true },
    }),
    [
      '✅ 2 brought in · 1,204 already saved (skipped) · 1 caption image kept with their photos · 2 captions read from them.',
      '3 couldn’t be copied — they were left where they are, nothing was lost.',
      '2 came without a date that Kinhaven can read, so they stand under the day of the file. Keep the originals.',
      'That’s as many as we can take in one go — run it again',
      '1 caption couldn’t be read — the caption image is kept beside its photo',
      'What we couldn’t read: 1 entry in the export’s own list matched no file in it (e.g. “IMG_2231.jpg”) — usually something the app never actually included in the download · 2 index files couldn’t be read (a.json, …), so',
      'in HTML format — request it again choosing JSON',
      'the memory of earlier imports couldn’t be read this time',
    ],
    undefined,
  ],
  [
    'of a disk that filled up',
    {
      ...brought([photo(1)], { skipped: 2 }),
      ok: false,
      partial: true,
      error: 'The computer ran out of room.',
    } as IngestResult,
    ['✅ 1 brought in to 📁 Google Photos · 2 already saved (skipped). The computer ran out of room.'],
    'Try again',
  ],
  [
    'of photos that came without a date',
    brought([photo(1)], { undated: { count: 1, mayCome: false } }),
    [
      'They’re in 📁 Google Photos.',
      '1 came without a date that Kinhaven can read, so it stands under the day of the file. Keep the originals.',
    ],
    undefined,
  ],
  ['of nothing', brought([]), ['We couldn’t find any photos or videos in there.'], 'Try another'],
  ['of unreadable files', brought([], { failed: 4 }), ['4 couldn’t be copied'], 'Try again'],
  ['that was refused', { ok: false, error: 'No room.' }, ['Import didn’t finish: No room.'], 'Try again'],
])('the result %s', async (_, answer, lines, go) => {
  await bringIn(answer);
  for (const line of lines) expect(text('#importProg')).toContain(line);
  expect(text('#importGoBtn')).toBe(go ?? '');
  expect(state.config.folders!.at(-1)!.name).toBe('Google Photos');
});

test('what didn’t come in is told, and the next part of an export is one press away', async () => {
  const partsLeft = ['/d/takeout-2.zip', 'D:\\d\\takeout-3.zip'];
  const leftOut = { count: 3, kinds: ['.3gp', '.tif'] };
  await bringIn(brought([photo(1)], { partsLeft, partsMissing: [4, 5], leftOut }));
  expect(text('#importProg')).toContain('Parts 4, 5 of this export aren’t here.');
  expect(text('#importProg')).toContain(
    '3 files stayed behind: Kinhaven can’t take photos and videos that end in',
  );
  expect(text('#importProg')).toContain(
    '2 parts of this export are still to come: takeout-2.zip, takeout-3.zip.',
  );
  ingest = () => brought([photo(2)]);
  click('[data-do=bringInNextPart]');
  await vi.waitFor(() => expect(state.events).toHaveLength(2));
  const inspected = bridge.calls.filter(({ channel }) => channel === 'import:inspect');
  expect(inspected.at(-1)!.args).toEqual([{ srcPath: '/d/takeout-2.zip' }]);
  await sees('#importProg', '1 brought in');
  expect(document.querySelector('[data-do=bringInNextPart]')).toBeNull();
});

test('a second import fills empty captions, doubles nothing, and takes back the folder that it made', async () => {
  state.events = [
    { id: 'a', photo: '/a/1-ed.jpg', origPhoto: '/a/1.jpg', ts: new Date(9000).toISOString() },
    { id: 'b', video: '/a/2.mp4', ts: new Date(7000).toISOString(), text: 'Ours' },
  ] as Moment[];
  const captionFilled = ['/a/1.jpg', '/a/2.mp4'].map((path) => ({
    path,
    caption: 'Theirs',
    captionFrom: 'sidecar',
  }));
  const dateFilled = ['/a/1.jpg', '/a/2.mp4'].map((path) => ({ path, takenAt: 5000, guess: 9000 }));
  await bringIn(brought([], { skipped: 2, failed: 1, captionFilled, dateFilled }));
  expect(state.events.map((moment) => [moment.text, Date.parse(moment.ts!)])).toEqual([
    ['Theirs', 5000],
    ['Ours', 7000],
  ]);
  // The family’s other computers hear of both.
  expect(state.listOps.filter((op) => 'eventId' in op)).toMatchObject([
    { kind: 'event-cap', eventId: 'a', text: 'Theirs' },
    { kind: 'photo-edit', eventId: 'a', takenAt: 5000 },
  ]);
  expect(text('#importProg')).toMatch(
    /✅ 2 of these are already in your archive — nothing was copied twice. 1 caption was filled in from this export. 1 date was filled in from this export. 1 couldn’t be copied/,
  );
  expect(state.config.folders!.some(({ name }) => name === 'Google Photos')).toBe(false);

  await bringIn(brought([], { skipped: 2, deleted: 2 }));
  expect(text('#importProg')).toMatch(/^2 were deleted from your archive before/);

  // A part of an export may hold nothing but what it tells of the others' photos.
  state.events[0]!.ts = new Date(9000).toISOString();
  await bringIn(brought([], { dateFilled }));
  expect(text('#importProg')).toBe('1 date was filled in from this export.');
});

test('what the disk refused is saved at the next try, without reading the files again', async () => {
  ingest = () => brought([photo(1)]);
  await choose();
  diskTakes = false;
  click('#importGoBtn');
  await sees('#importProg', 'Couldn’t save your timeline');
  click('#importGoBtn');
  await vi.waitFor(() => expect(document.querySelector('#importGoBtn:disabled')).toBeNull());
  expect(text('#importProg')).toContain('Couldn’t save your timeline');
  diskTakes = true;
  click('#importGoBtn');
  await sees('#importProg', '1 brought in');
  expect(state.events).toHaveLength(1);
  expect(bridge.calls.filter(({ channel }) => channel === 'import:ingest')).toHaveLength(1);
});

test('an archive computer files nothing into what the phones hold, and may send it afterwards', async () => {
  _sync.relay.archiveOnly = true;
  state.config.folders = [{ id: 'f1', name: 'google photos' }];
  await bringIn(brought([photo(1)]));
  const { id: folderId, name: folderName } = state.config.folders.at(-1)!;
  expect(folderName).toBe('Google Photos (this computer)');
  const asked = bridge.calls.find(({ channel }) => channel === 'import:ingest')!.args;
  expect(asked).toEqual([
    { srcPath: takeout.path, folderName, cloud: { folderId, folderName, minted: true } },
  ]);
  // Nobody has said yet that the other parent may see it.
  expect(state.config.folderVisibility![folderId]!.visibility).toBe('custom');
});

test('an archive computer may also send what comes into the folder that an import left when it was cut off', async () => {
  _sync.relay.archiveOnly = true;
  const [folderId, folderName] = ['f1', 'Google Photos'];
  Object.assign(state.config, {
    folders: [{ id: folderId, name: folderName }],
    folderReach: { f1: 'local' },
  });
  await bringIn(brought([photo(1)]));
  expect(bridge.calls.find(({ channel }) => channel === 'import:ingest')!.args).toEqual([
    { srcPath: takeout.path, folderName, cloud: { folderId, folderName, minted: true } },
  ]);
});

test('no part of an export goes to the phones before a parent sends it, also where another one went', async () => {
  _sync.relay.archiveOnly = true;
  const undated = { count: 1, mayCome: true };
  await bringIn(brought([photo(1)], { cloud: { runId: 'ic-1' }, partsLeft: [takeout.path] }));
  sent = [{ runId: 'ic-1', state: 'done', folder: {} }];
  await bringIn(brought([photo(2, { dateFrom: 'stat' })], { cloud: { runId: 'ic-2' }, undated }));
  expect(text('#importProg')).toContain(
    'If this export has another part, that may tell it: bring in all of them before you send any, because your phones keep the day and the words that they get. Keep the originals until it has its date.',
  );
  expect(text('#impReachLine')).toContain('nothing has been uploaded yet');
  expect(bridge.calls.some(({ channel }) => channel === 'import:cloud-run')).toBe(false);
});

test('a computer that joined as the archive promises no way to the phones for what the admin closed there', async () => {
  Object.assign(_sync.relay, { archiveOnly: true, coParent: true });
  await choose();
  expect(text('#importPickResult')).toContain('unless, afterwards, you choose ☁️ Send to your family.');
  const folder = state.config.folders!.at(-1)!;
  sent = [{ folder: { ...folder, minted: true }, ledger: 7, counts: { sent: 7 }, state: 'done' }];
  ingest = () => ({ ...brought([photo(1)]), cloud: { runId: 'ic-0' } });
  click('#importGoBtn');
  await sees('#importProg', '1 brought in');
  await choose();
  expect(text('#importPickResult')).toContain('💻 What comes in now stays on this computer. ');
  ingest = () => ({ ...brought([photo(1)]), cloud: { runId: 'ic-1' } });
  click('#importGoBtn');
  await sees('#impReachLine', 'nothing has been uploaded, and they won’t appear on your phones.');
  // Open again, the folder is on the phones.
  state.config.folderVisibility![folder.id] = { visibility: 'family' };
  await choose();
  await sees('#importPickResult', '💻 What comes in now stays on this computer unless, afterwards,');
});

test('captions that were read later reach their moments, once, and none whose words a parent took away', async () => {
  state.events = [
    { id: 'a', photo: '/a/1.jpg' },
    { id: 'b', photo: '/a/2.jpg', text: '', editedTs: '2026-01-01T10:00:00.000Z' },
  ] as Moment[];
  await Promise.all([rereadImportCaptions(), rereadImportCaptions()]);
  expect(state.events[1]!.text).toBe('');
  expect(state.events[0]).toMatchObject({ text: 'Read later', captionFrom: 'ocr' });
  expect(text('#toast')).toBe('1 caption read from your imports ✓');
  expect(bridge.calls.filter(({ channel }) => channel === 'import:reread-captions')).toHaveLength(1);
});
