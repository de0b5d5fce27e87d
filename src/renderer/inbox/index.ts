// The family's mail: it arrives, is read for dates, and ends in a folder, done or deleted.

import { provide } from '../core/hooks';
import { processInboxAnalysisQueue } from './queue';
import { _emailReadDesk } from './triage';

export function inbox(): void {
  provide({ _emailReadDesk, processInboxAnalysisQueue });
}
