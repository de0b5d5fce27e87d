// Works out the suggestions of all e-mails, one after the other, so that they are there when an e-mail is opened.

import { call } from '../core/hooks';
import { state } from '../core/state';
import { refresh } from '../core/views';
import { analyzeEmail, needsAnalysis } from './analysis';

/** The page stays free for its parent between two e-mails. */
const PAUSE_MS = 800;

let _analysisRunning = false;

/** Mail that arrives meanwhile is taken up as well. */
export async function processInboxAnalysisQueue(): Promise<void> {
  if (_analysisRunning) return;
  _analysisRunning = true;
  try {
    for (let next = state.inbox.find(needsAnalysis); next; next = state.inbox.find(needsAnalysis)) {
      await analyzeEmail(next);
      refresh('inbox');
      refresh('today');
      await new Promise((done) => setTimeout(done, PAUSE_MS));
    }
  } catch (error) {
    console.error('[queue] analysis failed, will retry later:', (error as Error).message);
  } finally {
    _analysisRunning = false;
  }
}

/** A fresh reading of the open e-mail: what a parent marked in the last one counts no more. */
export function reanalyzeCurrentEmail(): void {
  const open = call('openInboxItem');
  if (!open) return;
  open.suggestion = null;
  void call('allowKinhavenSuggestFromModal');
}
