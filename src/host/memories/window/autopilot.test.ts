import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createAutopilot } from './autopilot';
import type { WantedPart, WindowEngine } from './engine-side';
import { pageScripts } from './page-scripts';
import { readPressRate } from './press-rate';

const HOST = 'accounts.snaps.example';
const RUN = 'sr-abc-0123abcd';
const MINUTE = 60_000;
const [ONE, TWO] = ['mydata~17.zip', 'mydata~17-2.zip'] as const;
const { LIST, EXPAND } = pageScripts(HOST);

beforeEach(() => void vi.useFakeTimers({ now: Date.UTC(2026, 0, 1) }));
afterEach(() => void vi.useRealTimers());

/** An autopilot before a page that shows what the test says, for a run that wants what the test says. */
function cockpit(env = {}) {
  const began = Date.now();
  const scene = {
    url: `https://${HOST}/v2/download-my-data`,
    shows: 'rows',
    /** Whether the page asks for a check, and doesn't only mention one. */
    isAsked: true,
    /** Why the mouse finds no "Download". */
    lacks: undefined as string | undefined,
    want: { label: ONE, n: 1, reason: 'not-yet', recent: [] } as WantedPart | null,
    /** Whether a press brings its download. */
    brings: true,
    isOpen: true,
    reads: 0,
    expanded: 0,
    /** Whether the service's page is an error. */
    fails: false,
    /** In seconds after the start. */
    loads: [] as number[],
    /** In minutes after the start. */
    presses: [] as number[],
    log: [] as string[],
    told: [] as string[],
  };
  const engine: WindowEngine = {
    click: () => ({ ok: false }),
    windowClosed: () => undefined,
    autoWant: () => scene.want,
    autoListed: () => undefined,
    autoPressed: () => void scene.presses.push(Math.round((Date.now() - began) / MINUTE)),
    autoRefused: (_, label) => void scene.told.push(`refused ${label}`),
    autoBusy: (_, label) => void scene.told.push(`busy ${label}`),
    autoStopped: (_, { reason, n }) => void scene.told.push(`${reason} ${n}`),
    autoResumed: () => void scene.told.push('resumed'),
  };
  const pilot = createAutopilot({
    engine,
    pageHost: HOST,
    startUrl: `https://${HOST}/v2/download-my-data`,
    isStorage: () => false,
    rate: readPressRate(env),
    now: Date.now,
    log: (line) => void scene.log.push(line.replace('snap-window: auto-press: ', '')),
    tell: () => undefined,
    page: () => (scene.isOpen ? page : null),
  });
  const page = {
    url: () => scene.url,
    run(script: string): Promise<unknown> {
      if (script === EXPAND) return Promise.resolve({ ok: ++scene.expanded > 0 });
      if (script === LIST) {
        scene.reads++;
        const rows = [ONE, TWO].map((name, index) => ({ name, index, sizeText: '2 GB' }));
        return Promise.resolve({ state: scene.shows, rows, isAsked: scene.isAsked });
      }
      if (scene.brings) setTimeout(() => pilot.caught(scene.want!.label), 300);
      if (scene.lacks && script.endsWith(',1)')) return Promise.resolve({ ok: false, why: scene.lacks });
      return Promise.resolve({ ok: true, x: 5, y: 5 });
    },
    click: () => Promise.resolve(),
    load(url: string) {
      scene.loads.push(Math.round((Date.now() - began) / 1000));
      if (scene.fails) pilot.pageFailed(url);
      pilot.moved();
    },
  };
  pilot.opened(RUN);
  return Object.assign(scene, {
    pilot,
    minutes: (count: number) => vi.advanceTimersByTimeAsync(count * MINUTE),
  });
}

test('signing in is left to the parent, however long it takes; then the wanted parts are pressed two minutes apart', async () => {
  const scene = cockpit();
  for (const shows of ['signed-out', 'challenge', 'off-host', 'signed-out']) {
    scene.shows = shows;
    await scene.minutes(20);
    expect(scene.pilot.autoStatus()).toMatchObject({ phase: 'sign-in', stopped: null, everListed: false });
  }
  scene.shows = 'rows';
  await scene.minutes(0.5);
  scene.want = { ...scene.want!, label: TWO, n: 2 };
  await scene.minutes(3);
  scene.want = null;
  const reads = scene.reads;
  await scene.minutes(30);
  expect([scene.presses, scene.reads]).toEqual([[80, 82], reads]);
  expect(scene.log).toEqual([
    'signed in — the export lists 2 parts',
    'press part 1 (click): its download came in 300 ms',
    'press part 2 (click): its download came in 300 ms',
  ]);
});

test('a page that only mentions a check may say that the export is gone: a parent who has signed in is told', async () => {
  const scene = cockpit();
  Object.assign(scene, { shows: 'challenge', isAsked: false });
  await scene.minutes(2);
  expect(scene.told).toEqual(['unknown-layout 1']);
  scene.shows = 'rows';
  await scene.minutes(1);
  expect([scene.told.at(-1), scene.presses.length]).toEqual(['resumed', 1]);
});

test('a press that leads to the sign-in calls the parent at once', async () => {
  const scene = cockpit();
  Object.assign(scene, { brings: false, lacks: 'signed-out' });
  await scene.minutes(1);
  expect(scene.told[0]).toBe('signed-out 1');
});

test('a press that brings nothing is tried again later and later; after the third a parent is asked, whose press carries on', async () => {
  const scene = cockpit();
  scene.brings = false;
  await scene.minutes(60);
  expect(scene.presses).toEqual([0, 5, 13]);
  expect(scene.told).toEqual(['no-download 1']);
  expect([scene.pilot.autoActive(RUN), scene.pilot.autoStatus().stopped]).toEqual([
    false,
    { reason: 'no-download', n: 1 },
  ]);
  scene.brings = true;
  scene.pilot.caught(TWO);
  scene.pilot.autoKick();
  await scene.minutes(1);
  expect([scene.presses.length, scene.told.at(-1), scene.pilot.autoStatus().phase]).toEqual([
    4,
    'resumed',
    'ready',
  ]);
  expect(scene.log).toContain('carrying on (the person clicked Download; it had stopped: no-download)');
});

test('no part is pressed more than fifteen times an hour, also by an earlier start of the app; others don’t wait for it', async () => {
  const scene = cockpit();
  const recent = Array.from({ length: 15 }, (_, at) => Date.now() - (50 - at) * MINUTE);
  scene.want = { ...scene.want!, recent };
  await scene.minutes(5);
  const wait = scene.want;
  scene.want = { ...wait, label: TWO, n: 2, recent: [] };
  await scene.minutes(1);
  scene.want = wait;
  await scene.minutes(5);
  expect([scene.presses, scene.told]).toEqual([[5, 10], []]);
  expect(scene.log.filter((line) => line.includes('hour'))).toEqual([
    'part 1: 15 presses in the last hour — the next in 599 s',
  ]);
});

test.each([
  ['signed-out', 'signed-out', true],
  ['off-host', 'signed-out', true],
  ['challenge', 'challenge', false],
  ['unknown', 'unknown-layout', true],
  ['collapsed', 'unknown-layout', true],
])('once listed, a page that shows "%s" stops it as %s', async (shows, reason, comesBack) => {
  const scene = cockpit();
  await scene.minutes(1);
  scene.shows = shows;
  await scene.minutes(5);
  expect([scene.told, scene.presses]).toEqual([[`${reason} 1`], [0]]);
  expect(scene.expanded).toBe(shows === 'collapsed' ? 6 : 0);
  scene.shows = 'rows';
  await scene.minutes(1);
  expect([scene.told.at(-1), scene.presses.length]).toEqual(comesBack ? ['resumed', 2] : [`${reason} 1`, 1]);
});

test('an error in place of the list is loaded again, later each time, and nobody is asked; whoever signs in can read it', async () => {
  const scene = cockpit();
  const START = scene.url;
  scene.shows = 'signed-out';
  await scene.minutes(1);
  scene.pilot.pageFailed('https://accounts.snaps.example/login');
  await scene.minutes(60);
  expect(scene.loads).toEqual([]);

  [scene.shows, scene.brings] = ['rows', false];
  await scene.minutes(0.1);
  // The press leads to it.
  [scene.shows, scene.fails] = ['unknown', true];
  scene.pilot.pageFailed(`${START}/part`);
  await scene.minutes(15);
  const [first, ...later] = scene.loads;
  expect(later.map((at) => at - first!)).toEqual([30, 90, 210, 450]);
  expect([scene.told, scene.pilot.autoStatus().phase]).toEqual([[`busy ${ONE}`], 'busy']);
  Object.assign(scene, { shows: 'rows', fails: false, brings: true });
  await scene.minutes(10);
  expect([scene.told.length, scene.presses.length > 1, scene.pilot.autoStatus().phase]).toEqual([
    1,
    true,
    'ready',
  ]);

  // A check that nobody is a robot is the person's.
  scene.want = { ...scene.want!, label: TWO, n: 2 };
  scene.shows = 'challenge';
  scene.pilot.pageFailed(START);
  await scene.minutes(1);
  expect([scene.told.at(-1), scene.loads.length]).toEqual(['challenge 2', 6]);
});

test('a window that was opened offline loads its page again by itself', async () => {
  const scene = cockpit();
  const list = scene.url;
  // Nothing is cut off that only takes long.
  Object.assign(scene, { url: '', shows: 'signed-out' });
  await scene.minutes(5);
  expect(scene.loads).toEqual([]);
  scene.url = 'chrome-error://chromewebdata/';
  await scene.minutes(1);
  expect([scene.loads.length > 0, scene.pilot.autoStatus().phase]).toEqual([true, 'busy']);
  // It came by itself meanwhile: nothing is taken from a parent who signs in.
  scene.url = list;
  const loads = scene.loads.length;
  await scene.minutes(20);
  expect([scene.told, scene.pilot.autoStatus().phase]).toEqual([[], 'sign-in']);
  expect(scene.loads).toHaveLength(loads);
});

test('a press stays the window’s own however late its answer comes', async () => {
  const scene = cockpit();
  scene.brings = false;
  await scene.minutes(1);
  expect([scene.pilot.refused(), scene.pilot.refused(), scene.told]).toEqual([
    true,
    false,
    [`refused ${ONE}`],
  ]);
});

test('a clock that is set back stops nothing', async () => {
  const scene = cockpit();
  await scene.minutes(1);
  vi.setSystemTime(Date.now() - 120 * MINUTE);
  await scene.minutes(5);
  expect(scene.log.filter((line) => line.startsWith('press part 1'))).toHaveLength(3);
});

test('a part that the page doesn’t list is the parent’s to find', async () => {
  const scene = cockpit();
  scene.want = { ...scene.want!, label: 'mydata~99.zip', n: 1 };
  await scene.minutes(1);
  expect(scene.told).toEqual(['no-row 1']);
});

test('a closed window keeps what it knows of its run, and another run begins afresh', async () => {
  const scene = cockpit();
  scene.brings = false;
  await scene.minutes(0.1);
  scene.isOpen = false;
  scene.pilot.closed();
  await scene.minutes(10);
  expect([scene.presses, scene.pilot.autoActive(RUN), scene.told]).toEqual([[0], false, []]);
  scene.isOpen = true;
  scene.pilot.opened(RUN);
  expect(scene.pilot.autoStatus()).toMatchObject({ phase: 'ready', parts: 2, presses: 1 });
  scene.pilot.closed();
  scene.pilot.opened('sr-other-0123abcd');
  expect(scene.pilot.autoStatus()).toMatchObject({ phase: 'sign-in', parts: null, presses: 0 });
});

test('turned off it never looks at the page', async () => {
  const scene = cockpit({ KINHAVEN_SNAP_AUTOPRESS: '0' });
  await scene.minutes(10);
  expect([scene.reads, scene.pilot.autoActive(RUN), scene.pilot.autoStatus().on]).toEqual([0, false, false]);
});
