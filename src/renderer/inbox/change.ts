// The one door for a change to mail:
//
//   markDone(item);
//   await keepMail({ handled: [item], draw: () => refresh('inbox') });
//
// The relay lets go of its copy only once everything that was made of the e-mail is on disk. Until then, whatever happens
// to this computer, the e-mail is where it was.

import type { InboxItem } from '../../shared/document';
import { bringPages } from '../core/records/mail-pages';
import { state } from '../core/state';
import { keepChange, type Change } from '../sharing/change';
import { tellOfDone } from './done';
import { mayLetGo } from './item';
import { _emailHandledEverywhere } from './relay-mailbox';
import { _emitTriageDesk } from './triage';

export interface MailChange extends Change {
  /** E-mails that are dealt with now: filed, done, or deleted. What was made of them is on disk already. */
  handled?: readonly InboxItem[];
}

/** Answers whether all of it is on disk. */
export async function keepMail({ handled = [], tell, ...rest }: MailChange = {}): Promise<boolean> {
  const again = handled.filter(isDoneAgain);
  const saved = await keepChange('inbox', {
    ...rest,
    ...((tell || again.length > 0) && {
      tell() {
        tell?.();
        for (const { relayId } of again) _emitTriageDesk(relayId, 'delete');
      },
    }),
  });
  if (saved) await bringPages(...handled.filter((item) => state.inbox.includes(item)));
  for (const item of handled)
    if (saved && mayLetGo(item)) void (item.untold ? tellOfDone(item) : _emailHandledEverywhere(item));
  return saved;
}

/** The relay has told of its end before, and tells nothing new when it is done once more. */
function isDoneAgain({ status, reopenedAt }: InboxItem): boolean {
  return status === 'actioned' && !!reopenedAt;
}
