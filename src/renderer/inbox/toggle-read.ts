import { toast } from '../core/basics';
import { state } from '../core/state';
import { NOT_SAVED } from '../sharing/change';
import { keepMail } from './change';
import { drawInbox } from './screen/record';
import { _emailReadDesk, _emitTriageDesk } from './triage';

/** Turns round what this parent sees: an e-mail that they read on their phone becomes unread here too. */
export async function toggleRead(id: string): Promise<void> {
  const item = state.inbox.find((each) => each.id === id);
  const wasRead = _emailReadDesk(item);
  if (item) item.read = !wasRead;
  const saved = await keepMail({
    tell: () => _emitTriageDesk(item?.relayId, wasRead ? 'unread' : 'read'),
    draw: drawInbox,
  });
  if (!saved) toast(NOT_SAVED);
}
