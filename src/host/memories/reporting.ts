// Tells the page, and the desktop around it, how a run stands.

import type { SnapSummary } from '../../shared/bridge/snap-run';
import type { Engine } from './tools/engine';
import type { Reporting } from './tools/pass-tools';
import type { SnapRun } from './tools/records';
import { isOver } from './standing';
import { _srAskHead } from './stream/part-queue';
import { _srSummary, type SummaryOptions } from './summary';

export interface Reports extends Reporting {
  readonly summaryOf: (run: SnapRun) => SnapSummary;
}

export interface ReportingOptions extends Pick<SummaryOptions, 'isKeptAwake' | 'isPausing'> {
  /** Marks the app's icon while a parent is asked for a click, where the system has a way to. */
  setBadge?: (text: '' | '1') => void;
}

export function createReporting(engine: Engine, { setBadge, ...asked }: ReportingOptions): Reports {
  let _srBadgeLast: '' | '1' = '';
  const summarising = { ...engine, ...asked };
  const summaryOf = (run: SnapRun) => _srSummary(summarising, run);

  function _srBadge({ mode, stands, head }: SnapSummary): void {
    if (mode !== 'stream') return;
    const text = head?.ask && stands === 'asks' ? '1' : '';
    if (text === _srBadgeLast) return;
    _srBadgeLast = text;
    setBadge?.(text);
  }

  const reports: Reports = {
    ...engine,
    summaryOf,
    _srProgress(run) {
      const summary = summaryOf(run);
      engine.emit('snap:progress', summary);
      if (!isOver(summary.stands)) _srAskHead(reports, run);
      _srBadge(summary);
    },
    _snapWinEmit(news) {
      const run = news.runId === null ? null : engine._srLoad(news.runId);
      engine.emit('snap:window', { ...news, run: run && summaryOf(run) });
    },
  };
  return reports;
}
