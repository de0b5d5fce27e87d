// The family's mail: it arrives, is read for dates, and ends in a folder, done or deleted.

import { provide } from '../core/hooks';
import { blockedSenders, fetchInboxBlockedDesk } from './blocked-view';
import { checkEmail } from './check';
import { openedMail } from './mail';
import { checkMailAtStart, watchMailbox } from './peek';
import { processInboxAnalysisQueue } from './queue';
import { inboxScreen } from './screen';
import { _emailReadDesk } from './triage';
import { _applyTriageToInboxDesk } from './triage-fold';

export function inbox(): void {
  provide({
    _applyTriageToInboxDesk,
    _emailReadDesk,
    checkEmail,
    checkMailAtStart,
    fetchInboxBlockedDesk,
    processInboxAnalysisQueue,
  });
  inboxScreen();
  openedMail();
  blockedSenders();
  watchMailbox();
}
