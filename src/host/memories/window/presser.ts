// One press of a part's "Download": first by the page's own means, then with the mouse, until its download comes.

import type { AutoStopReason, PressEntry } from '../../../shared/bridge/snap-window';
import { addEntry, pressedPart, type AutoState, type ListedRow } from './auto-state';
import { guarded, type WantedPart, type WindowEngine } from './engine-side';
import type { Answer } from './page-scripts';
import { PRESS_FAILS_MAX, type PressRate } from './press-rate';

export interface PresserOptions {
  engine: Pick<WindowEngine, 'autoPressed'>;
  rate: PressRate;
  now: () => number;
  steady: () => number;
  /** An error of the browser's own stands in place of the page. */
  isBroken: () => boolean;
  say: (words: string) => void;
  script: (row: ListedRow, mode: 'click' | 'locate') => Promise<Answer | null>;
  click: (x: number, y: number) => Promise<void>;
}

type How = PressEntry['how'];
type Came = Pick<PressEntry, 'outcome' | 'ms'>;

/** Answers why a parent must be asked, or null. */
export type ApPress = (run: AutoState, row: ListedRow, want: WantedPart) => Promise<AutoStopReason | null>;

export function createPresser(options: PresserOptions): ApPress {
  const { engine, rate, now, steady, isBroken, say, script, click } = options;
  return async function apPress(run, row, want) {
    const part = pressedPart(run, want);
    run.lastPressAt = steady();
    run.unanswered = want.label;
    part.presses++;
    part.times.push(now());
    guarded(() => engine.autoPressed(run.runId, want.label));
    const isOver = (how: How, came: Came | null): boolean => {
      if (!came) return false;
      apNote(run, want, { how, ...came });
      part.fails = 0;
      return true;
    };

    const first = apAwait(run, want.label);
    const pressed = await script(row, 'click');
    if (!pressed?.ok) {
      run.pending?.end(null);
      const outcome = isSignedOut(pressed) ? 'signed-out' : 'no-row';
      apNote(run, want, { how: 'click', outcome });
      return outcome;
    }
    if (isOver('click', await first)) return null;
    if (isBroken()) {
      apNote(run, want, { how: 'click', outcome: 'busy' });
      return null;
    }

    // Some pages only take a press of the mouse itself.
    const place = await script(row, 'locate');
    if (isSignedOut(place)) {
      apNote(run, want, { how: 'click', outcome: 'signed-out' });
      return 'signed-out';
    }
    const { x, y } = place ?? {};
    if (typeof x === 'number' && typeof y === 'number') {
      const second = apAwait(run, want.label);
      await click(x, y).catch(() => undefined);
      if (isOver('input', await second)) return null;
    }
    part.fails++;
    const how = place?.ok ? 'click, then input' : 'click';
    apNote(run, want, { how, outcome: 'nothing' }, ` — ${part.fails} of ${PRESS_FAILS_MAX} in a row`);
    if (part.fails >= PRESS_FAILS_MAX) return 'no-download';
    run.nextAt = steady() + rate.gap * 2 ** part.fails;
    return null;
  };

  /** The press itself may have led to where a parent signs in. */
  function isSignedOut(answer: Answer | null): boolean {
    return answer?.why === 'signed-out' || answer?.why === 'off-host';
  }

  /** Null when nothing came of the press. */
  function apAwait(run: AutoState, label: string): Promise<Came | null> {
    const began = steady();
    return new Promise((resolve) => {
      const end: NonNullable<AutoState['pending']>['end'] = (outcome) => {
        clearTimeout(patience);
        run.pending = null;
        resolve(outcome && { outcome, ms: Math.round(steady() - began) });
      };
      const patience = setTimeout(end, rate.wait, null).unref();
      run.pending = { label, end };
    });
  }

  function apNote(
    run: AutoState,
    { n }: WantedPart,
    { how, outcome, ms = null }: Pick<PressEntry, 'how' | 'outcome'> & Partial<Pick<PressEntry, 'ms'>>,
    words = '',
  ): void {
    addEntry(run, { n: n ?? '?', how, outcome, ms, at: now() });
    const what = outcome === 'will-download' ? `its download came in ${ms} ms` : outcome;
    say(`press part ${n ?? '?'} (${how}): ${what}${words}`);
  }
}
