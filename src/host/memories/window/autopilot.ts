// Presses "Download" for the one part that the run wants next, so that a parent only signs in. It reads the export's page
// and presses as a person would, and leaves everything else to the person: signing in, a check that nobody is a robot, and
// a page that it doesn't know.

import type { AutoStatus, AutoStopReason } from '../../../shared/bridge/snap-window';
import type { SiteWindow } from '../../../shell/index';
import { partLabel } from '../export/names';
import { _srCoolSay, laterEachTime } from '../tools/words';
import { freshState, pressedPart, statusOf, type AutoState, type ListedRow } from './auto-state';
import { hostOf, PART_NAME_RE } from './destinations';
import { guarded, type WantedPart, type WindowEngine } from './engine-side';
import { isIndex, pageScripts, type Answer } from './page-scripts';
import { hourIsOver, type PressRate } from './press-rate';
import { createPresser } from './presser';

export interface AutopilotOptions {
  engine: WindowEngine;
  pageHost: string;
  /** Where the list of the export is. */
  startUrl: string;
  isStorage: (url: string) => boolean;
  rate: PressRate;
  now: () => number;
  log: (line: string) => void;
  /** Tells the page that the autopilot has stopped or carries on. */
  tell: () => void;
  /** None while the window is closed. */
  page: () => Pick<SiteWindow, 'url' | 'run' | 'click' | 'load'> | null;
}

export interface Autopilot {
  /** Whether it presses for a run; if not, a parent does. */
  readonly autoActive: (runId: string) => boolean;
  readonly autoStatus: () => AutoStatus;
  /** The run wants a part now. */
  readonly autoKick: () => void;
  opened(runId: string): void;
  closed(): void;
  /** The window shows another page, or more of the same. */
  readonly moved: () => void;
  /** A part's download came, and the run took it. */
  caught(name: string): void;
  /** In place of an error that nobody can click on. */
  loadList(): void;
  /** The part whose "Download" the window itself has pressed, as long as nothing has come of it. */
  pressed(): string | null;
  /** The storage refused a link. False when it was a parent who had pressed. */
  refused(): boolean;
  /** The service's own page is busy or broken, and nobody can click there. */
  pageFailed(url: string): void;
}

/** For a page that still changes. */
const AGAIN_MS = 1500;
const AFTER_STEP_MS = 50;
const EXPAND_GAP_MS = 10_000;
const SIZE_TEXT_MAX = 24;
/** The person may well have put these right: the page is looked at again. */
const PASSING: readonly AutoStopReason[] = ['signed-out', 'unknown-layout'];

export function createAutopilot({
  engine,
  pageHost,
  startUrl,
  isStorage,
  rate,
  now,
  log,
  tell,
  page,
}: AutopilotOptions): Autopilot {
  const scripts = pageScripts(pageHost);
  let state: AutoState | null = null;
  let timer: NodeJS.Timeout | null = null;
  let timerAt = 0;
  let poll: NodeJS.Timeout | undefined;
  let reload: NodeJS.Timeout | undefined;

  const say = (words: string): void => log(`snap-window: auto-press: ${words}`);
  const steady = (): number => performance.now();
  const usable = (): AutoState | null => (rate.isOn && page() ? state : null);
  const apPress = createPresser({
    engine,
    rate,
    now,
    steady,
    isBroken,
    say,
    script: ({ index, name }, mode) => runPinned(scripts.pressScript(index, name, mode)),
    click: async (x, y) => page()?.click(x, y),
  });

  function apSchedule(wait: number): void {
    if (!usable()) return;
    const at = steady() + wait;
    if (timer && timerAt <= at) return;
    if (timer) clearTimeout(timer);
    timerAt = at;
    timer = setTimeout(() => {
      timer = null;
      void apTick();
    }, wait).unref();
  }

  async function apTick(): Promise<void> {
    const run = usable();
    if (!run) return;
    if (run.busy) return void (run.again = true);
    run.busy = true;
    try {
      await apStep(run);
    } catch (error) {
      say(`error ${error instanceof Error ? error.message : String(error)}`);
    }
    run.busy = false;
    if (run.again && run === state) apSchedule(AFTER_STEP_MS);
    run.again = false;
  }

  async function apStep(run: AutoState): Promise<void> {
    if (run.broken) {
      const isOver = steady() > run.loadsUntil && (run.broken === 'loads' || (await isPersons()));
      if (!isOver || run !== usable()) return;
      apMended(run);
    }
    // The first page may take its time.
    const isFirst = !run.everListed && !page()?.url();
    if (isBroken() && !isFirst) return apReload(run);
    if (run.stopped) {
      if (!PASSING.includes(run.stopped.reason)) return;
      const { state: shows, rows } = await read();
      if (shows !== 'rows' || run !== usable() || !apRows(run, rows)) return;
      apRearm(run, 'the export is listed again');
      return apSchedule(0);
    }
    const want = apWant(run);
    if (run.everListed) {
      if (!want) return;
      const wait = apWait(run, want);
      if (wait > 0) return apSchedule(wait);
    }
    const { state: shows, rows, isAsked } = await read();
    // The window may have closed, or a parent may have pressed, meanwhile.
    if (run !== usable() || run.stopped) return;
    switch (shows) {
      case 'rows': {
        if (!apRows(run, rows)) return apLook(run, want);
        const next = apWant(run);
        return next ? pressWanted(run, next) : undefined;
      }
      case 'signed-out':
      case 'off-host':
        if (run.everListed) return apStop(run, 'signed-out', want);
        run.phase = 'sign-in';
        run.lookSince = null;
        return;
      case 'challenge':
        if (run.everListed) return apStop(run, 'challenge', want);
        run.phase = 'sign-in';
        if (isAsked) return;
        // It may only be mentioned by a page that says that the export is gone.
        break;
      case 'collapsed':
        if (steady() - run.expandAt >= EXPAND_GAP_MS) {
          run.expandAt = steady();
          const pressed = await runPinned(scripts.EXPAND);
          say(`pressed "See exports"${pressed?.ok ? '' : ' (not found)'}`);
          apSchedule(AGAIN_MS);
        }
    }
    apLook(run, want);
  }

  async function read(): Promise<Answer> {
    return (await runPinned(scripts.LIST)) ?? { state: 'unknown' };
  }

  /** Only the person gets on with a sign-in or a check, and mustn't lose what they have typed. */
  async function isPersons(): Promise<boolean> {
    const { state: shows } = await read();
    return !isBroken() && ['signed-out', 'off-host', 'challenge'].includes(String(shows));
  }

  function isOnHost(): boolean {
    return hostOf(page()?.url() ?? '') === pageHost;
  }

  /** An error stands in place of the page: the browser's own, which has no host, or the storage's. */
  function isBroken(): boolean {
    const url = page()?.url();
    return url !== undefined && (!hostOf(url) || isStorage(url));
  }

  function apReload(run: AutoState): void {
    const wait = laterEachTime(rate.reload, run.reloads++);
    // The page before may still stand there for a moment.
    Object.assign(run, { broken: 'waits', loadsUntil: steady() + AGAIN_MS, lookSince: null });
    say(`the page failed — the list is loaded again in ${_srCoolSay(wait)}`);
    clearTimeout(reload);
    reload = setTimeout(() => {
      if (run === usable()) autopilot.loadList();
    }, wait).unref();
    tell();
  }

  function apMended(run: AutoState): void {
    clearTimeout(reload);
    run.broken = null;
    if (run.reloads > 0) tell();
  }

  async function runPinned(script: string | null): Promise<Answer | null> {
    if (!isOnHost()) return { state: 'off-host', ok: false, why: 'off-host' };
    if (!script || !scripts.isPinned(script)) return null;
    const answer = await page()!
      .run(script)
      .catch(() => null);
    return typeof answer === 'object' ? (answer as Answer | null) : null;
  }

  function apWant({ runId }: AutoState): WantedPart | null {
    const want = guarded(() => engine.autoWant(runId));
    return want && PART_NAME_RE.test(want.label) ? want : null;
  }

  /** False when none of the rows is one. */
  function apRows(run: AutoState, rows: unknown): boolean {
    const listed = (Array.isArray(rows) ? (rows as Partial<ListedRow>[]) : []).flatMap(
      ({ name, index, sizeText }) =>
        typeof name === 'string' && PART_NAME_RE.test(name) && isIndex(index)
          ? { name, index, sizeText: typeof sizeText === 'string' ? sizeText.slice(0, SIZE_TEXT_MAX) : null }
          : [],
    );
    if (listed.length === 0) return false;
    run.listed = listed;
    run.lookSince = null;
    run.phase = 'ready';
    if (!run.everListed)
      say(`signed in — the export lists ${listed.length} part${listed.length === 1 ? '' : 's'}`);
    run.everListed = true;
    guarded(() =>
      engine.autoListed(
        run.runId,
        listed.map(({ name, sizeText }) => ({ name, sizeText })),
      ),
    );
    return true;
  }

  function apLook(run: AutoState, want: WantedPart | null): void {
    run.phase = run.everListed ? 'ready' : 'looking';
    run.lookSince ??= steady();
    if (steady() - run.lookSince > rate.look && (want || !run.everListed))
      apStop(run, 'unknown-layout', want);
    else apSchedule(AGAIN_MS);
  }

  /** Until the wanted part may be pressed. */
  function apWait(run: AutoState, want: WantedPart): number {
    const soonest = Math.max(run.lastPressAt + rate.gap, run.nextAt) - steady();
    // The run has kept these as times of day.
    const hour = hourIsOver(pressedPart(run, want).times, rate, now());
    const left = hour && hour - now();
    const said = `${want.label} ${hour}`;
    if (left > Math.max(soonest, 0) && run.hourSaid !== said) {
      run.hourSaid = said;
      const seconds = Math.ceil(left / 1000);
      say(`part ${want.n ?? '?'}: ${rate.perHour} presses in the last hour — the next in ${seconds} s`);
    }
    return Math.max(soonest, left);
  }

  async function pressWanted(run: AutoState, want: WantedPart): Promise<void> {
    const row = run.listed?.find(({ name }) => name === want.label);
    if (!row) return apStop(run, 'no-row', want);
    const wait = apWait(run, want);
    if (wait > 0) return apSchedule(wait);
    const outcome = await apPress(run, row, want);
    // A press that the closing window cut short says nothing of the page.
    if (run !== usable()) return;
    if (outcome) apStop(run, outcome, want);
    else if (run.nextAt > steady()) apSchedule(run.nextAt - steady());
  }

  function apStop(run: AutoState, reason: AutoStopReason, want: WantedPart | null): void {
    if (run.stopped) return;
    const n = want?.n ?? null;
    run.stopped = { reason, n };
    run.unanswered = null;
    run.phase = 'stopped';
    say(`stopped (${reason})${want ? ` at part ${n ?? '?'}` : ''} — asking the person`);
    guarded(() => engine.autoStopped(run.runId, { reason, n }));
    tell();
  }

  function apRearm(run: AutoState, why: string): void {
    if (!run.stopped) return;
    const { reason } = run.stopped;
    run.stopped = null;
    for (const part of run.parts.values()) part.fails = 0;
    run.nextAt = 0;
    run.lookSince = null;
    run.phase = run.everListed ? 'ready' : 'sign-in';
    say(`carrying on (${why}; it had stopped: ${reason})`);
    guarded(() => engine.autoResumed(run.runId));
    tell();
  }

  /** Which part it was that the window had pressed. */
  function answered(run: AutoState, how: 'refused' | 'busy'): string | null {
    const { unanswered: label } = run;
    run.unanswered = null;
    run.pending?.end(how);
    return label;
  }

  const autopilot: Autopilot = {
    autoActive: (runId) => usable()?.runId === runId && !usable()!.stopped,
    autoStatus: () => statusOf(state, rate.isOn),
    autoKick() {
      if (state && autopilot.autoActive(state.runId)) apSchedule(0);
    },
    opened(runId) {
      if (!rate.isOn) return;
      if (state?.runId !== runId) state = freshState(runId);
      // Nothing stands there yet.
      Object.assign(state, { broken: isBroken() ? 'loads' : null, loadsUntil: steady() + rate.wait });
      poll = setInterval(() => state?.busy || void apTick(), rate.poll).unref();
      apSchedule(Math.min(rate.poll, AGAIN_MS));
    },
    closed() {
      clearInterval(poll);
      clearTimeout(reload);
      if (timer) clearTimeout(timer);
      timer = null;
      state?.pending?.end(null);
    },
    moved() {
      if (state?.broken === 'loads' && !isBroken()) apMended(state);
      apSchedule(AGAIN_MS);
    },
    caught(name) {
      const run = usable();
      if (!run) return;
      run.reloads = 0;
      const label = partLabel(name);
      if (run.unanswered === label) run.unanswered = null;
      if (run.pending?.label === label) run.pending.end('will-download');
      else if (run.stopped) apRearm(run, 'the person clicked Download');
    },
    loadList() {
      const run = usable();
      if (run) Object.assign(run, { broken: 'loads', loadsUntil: steady() + rate.wait });
      page()?.load(startUrl);
    },
    pressed: () => usable()?.unanswered ?? null,
    refused() {
      const run = usable();
      const label = run && answered(run, 'refused');
      if (label) guarded(() => engine.autoRefused(run.runId, label));
      return Boolean(label);
    },
    pageFailed(url) {
      const run = usable();
      if (!run) return;
      // Whoever signs in has to read what it says.
      const isSignedIn = run.everListed && run.stopped?.reason !== 'signed-out';
      if (url !== startUrl && !isSignedIn) return;
      const label = url === startUrl ? null : answered(run, 'busy');
      if (label) guarded(() => engine.autoBusy(run.runId, label));
      apReload(run);
    },
  };
  return autopilot;
}
