import { state } from '../core/state';
import { keepSilently } from './screen/record';
import { _emailReadDesk, _emitTriageDesk } from './triage';

/** Turns round what this parent sees: an e-mail that they read on their phone becomes unread here too. */
export async function toggleRead(id: string): Promise<void> {
  const item = state.inbox.find((each) => each.id === id);
  const wasRead = _emailReadDesk(item);
  if (item) item.read = !wasRead;
  await keepSilently({ tell: () => _emitTriageDesk(item?.relayId, wasRead ? 'unread' : 'read') });
}
