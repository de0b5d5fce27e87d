// What a folded change asks of this computer beside the family document: files, media, mail, other features.

import type { Effect, Moment } from '../../../shared/document';
import type { Fields } from '../../../shared/ops-reducer/foreign';
import { attempt } from '../../core/basics';
import { call } from '../../core/hooks';
import { emitSyncOp } from '../../core/outbox';
import { state } from '../../core/state';
import { toSave } from '../../core/records/to-save';
import { fileMomentToFolder } from '../../folders/filing';
import { heldMoment } from '../../sharing/about';
import { syncPushSoon } from '../../sharing/ask-for-pass';
import { _momentOpMayTravel } from '../../sharing/push-set';
import type { Arrivals } from '../arrivals';
import { doNewsletterWork } from './newsletter-work';

type Payload<Key extends string> = Extract<Effect, { [K in Key]: unknown }>[Key];

/** `calEventDelete` is a change of its own, and the fold's. */
export async function carryOut(
  effect: Effect,
  op: Fields,
  arrivals: Arrivals,
  isNews: boolean,
): Promise<void> {
  if ('persist' in effect) noteStore(effect.persist, arrivals);
  else if ('notify' in effect && isNews) noteNews(effect.notify, arrivals);
  else if ('folderTab' in effect) call('addFolderTab', effect.folderTab);
  else if ('folderRemoved' in effect) call('folderRemoved', effect.folderRemoved);
  else if ('deleteBlocked' in effect)
    console.warn('The other parent may not delete this:', effect.deleteBlocked);
  else if ('fileMoment' in effect) await fileMoment(effect.fileMoment);
  else if ('mediaRefresh' in effect) arrivals.edited.add(effect.mediaRefresh);
  else if ('broadcast' in effect) passOn(effect.broadcast);
  else if ('newsletter' in effect) await doNewsletterWork(effect.newsletter, op, arrivals);
  else if ('mediaReq' in effect) noteRequest(effect.mediaReq, arrivals);
  else if ('thumbReq' in effect)
    void attempt('Requested thumbnails', () => call('publishRequestedThumbs', effect.thumbReq));
  else if ('fileEmail' in effect) await call('applyFileEmailOp', effect.fileEmail);
}

export function noteStore(store: Payload<'persist'>, arrivals: Arrivals): void {
  if (store === 'calendar') {
    arrivals.calendar++;
  } else if (store === 'lists') {
    arrivals.lists++;
    toSave('lists', 'lettersCards', 'memory');
  } else if (store === 'events' || store === 'newsletters') {
    arrivals[store] = true;
    toSave(store);
  } else {
    arrivals.settings = true;
    toSave('family', 'people', 'config');
  }
}

function noteNews({ type, text }: Payload<'notify'>, { news }: Arrivals): void {
  if (type === 'todoDone') news.todoDone.push(text || 'a to-do');
  else if (type === 'moment') news.moments++;
  else news[type]++;
}

async function fileMoment({ eventId, folderId }: Payload<'fileMoment'>): Promise<void> {
  const moment = heldMoment(eventId);
  if (!moment) return;
  if (!(await fileMomentToFolder(moment, folderId, { received: true }))) toSave('lettersCards');
}

function passOn(op: Payload<'broadcast'>): void {
  const { eventId } = op as { eventId?: string };
  const moment: Moment | undefined = heldMoment(eventId ?? '');
  if (!_momentOpMayTravel(moment)) return;
  emitSyncOp(op);
  syncPushSoon();
}

/** A phone wants a full-size picture that only this computer has. */
function noteRequest(id: string, arrivals: Arrivals): void {
  const requests = (state.config.mediaRequests ??= {});
  if (Object.hasOwn(requests, id)) return;
  requests[id] = Date.now();
  arrivals.settings = true;
  toSave('config');
}
