// Works out the suggestions of all mail that waits, one after the other, so that they are there when an e-mail is opened.

import type { InboxItem } from '../../shared/document';
import { call } from '../core/hooks';
import { saveInbox, state } from '../core/state';
import { refresh } from '../core/views';
import { analyzeEmail, needsAnalysis } from './analysis';
import { _inboxHandled } from './item';
import { settlePages } from './pages';

/** The page stays free for its parent between two e-mails. */
const PAUSE_MS = 800;

let _analysisRunning = false;

/** Mail that arrives meanwhile is taken up as well. */
export async function processInboxAnalysisQueue(): Promise<void> {
  void settlePages();
  if (_analysisRunning) return;
  _analysisRunning = true;
  let isChanged = false;
  try {
    for (let next = nextOne(); next; next = nextOne()) {
      await analyzeEmail(next);
      isChanged = true;
      refresh('inbox');
      refresh('today');
      await new Promise((done) => setTimeout(done, PAUSE_MS));
    }
  } catch (error) {
    console.error('[queue] analysis failed, will retry later:', (error as Error).message);
  } finally {
    _analysisRunning = false;
    // Killed before, the app reads them once more.
    if (isChanged) void saveInbox();
  }
}

/** What was dealt with is read anew only when somebody opens it: a family has thousands of them. */
function nextOne(): InboxItem | undefined {
  return state.inbox.find((item) => !_inboxHandled(item) && needsAnalysis(item));
}

/** A fresh reading of the open e-mail: what a parent marked in the last one counts no more. */
export function reanalyzeCurrentEmail(): void {
  const open = call('openInboxItem');
  if (!open) return;
  open.suggestion = null;
  for (const date of open.proposals ?? []) delete date.dismissed;
  void call('allowKinhavenSuggestFromModal');
}
