// "Done" reaches the family's other devices by way of the relay, which tells each e-mail's end once. Where it has told it
// before, somebody may have taken the e-mail back into their inbox since: they hear of it from this computer.

import type { InboxItem } from '../../shared/document';
import { saveInbox, state } from '../core/state';
import { mayLetGo } from './item';
import { listMailbox, type Listing } from './listing';
import { _assertEmailTombstone, mailboxAccess, type MailboxAccess } from './relay-mailbox';
import { _emitTriageDesk } from './triage';

/** Where the relay can't be asked now, the next check tells it. */
export async function tellOfDone(item: InboxItem): Promise<void> {
  const access = await mailboxAccess().catch(() => null);
  const listing = access && (await listMailbox(access, 1).catch(() => null));
  if (listing) tellOfAllDone(listing, access, [item]);
}

export function tellOfAllDone({ deleted }: Listing, access: MailboxAccess, items = state.inbox): void {
  const waiting = items.filter((item) => item.untold && mayLetGo(item));
  for (const item of waiting) {
    const { relayId = '', untold: at } = item;
    if (deleted.includes(relayId)) _emitTriageDesk(relayId, 'delete', { at });
    else if (relayId) _assertEmailTombstone(access, relayId);
    delete item.untold;
  }
  if (waiting.length) void saveInbox();
}
