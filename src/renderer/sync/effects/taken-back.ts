// What other devices take back of a newsletter that this computer has scheduled: moments, or somebody who gets it. The relay has it
// already, so the issue notes it until a parent was asked (`newsletter/taken-back`).

import type { Newsletter } from '../../../shared/document';
import { toSave } from '../../core/records/to-save';
import { issuesWaiting } from '../../moments/newsletter';
import { watchSubscribers } from '../../people/recipients';
import { mayGo } from '../../sharing/door';

/** To call before what arrived is folded, and the answer after that. */
export function watchScheduled(): () => void {
  const going = new Map(issuesWaiting().map((issue) => [issue.id, momentsOf(issue)]));
  const whoLeft = watchSubscribers();
  return () => {
    const off = whoLeft();
    for (const issue of issuesWaiting()) {
      const left = new Set(momentsOf(issue));
      const back = going.get(issue.id)?.filter((id) => !left.has(id)) ?? [];
      if (!back.length && !off.length) continue;
      issue.takenBack = [...new Set([...(issue.takenBack ?? []), ...back])];
      issue.takenOff = [...new Set([...(issue.takenOff ?? []), ...off])];
      toSave('newsletters');
    }
  };
}

/** Those that relatives may see. */
function momentsOf({ publishedEventIds = [] }: Newsletter): string[] {
  return publishedEventIds.filter((id) => mayGo(id, 'relatives'));
}
