// What the other parent sent, told in one notification for each kind of news, or in one line to a parent who is looking.
// It is put together here, after decryption: the relay never sees a word of it.

import { counted, grouped } from '../../../shared/counts';
import type { NotifySettings } from '../../../shared/document';
import { _otherParentName, toast } from '../../core/basics';
import { _notifyQuietNow } from '../../core/family/quiet-hours';
import { _notifyCfg } from '../../core/state';
import type { News } from '../arrivals';

/** This many moments at once are a full copy or a catch-up. */
const A_FLOOD = 50;

export function _composeSyncNotifications(news: News | null | undefined, now = new Date()): void {
  const settings = _notifyCfg();
  if (!settings.master || !news || _notifyQuietNow(settings, now)) return;
  const notices = noticesOf(news, settings, _otherParentName());
  if (!notices.length) return;
  if (document.hasFocus()) {
    toast(`🔔 ${notices.map(([title]) => title).join(' · ')}`);
    return;
  }
  for (const [title, body] of notices) void kinhaven.notify({ title, body }).catch(() => undefined);
}

function noticesOf(
  { moments, cal, todoDone, list, own }: News,
  settings: NotifySettings,
  who: string,
): [title: string, body: string][] {
  const notices: [string, string][] = [];
  if (settings.moments && moments >= A_FLOOD)
    notices.push(['Family moments synced', `${counted(moments, 'item')} arrived from your family`]);
  else if (settings.moments && moments > 0)
    notices.push([
      `${who} added ${moments === 1 ? 'a new moment' : `${moments} new moments`}`,
      'Open Kinhaven to take a look',
    ]);
  if (settings.calendar && cal > 0)
    notices.push([
      `${who} updated the family calendar`,
      `${cal} ${cal === 1 ? 'entry' : 'entries'} added or changed`,
    ]);
  if (settings.todos && todoDone.length === 1) notices.push([`✓ ${who} finished “${todoDone[0]}”`, '']);
  else if (settings.todos && todoDone.length > 1)
    notices.push([`✓ ${who} finished ${todoDone.length} to-dos`, todoDone.slice(0, 3).join(' · ')]);
  else if (settings.todos && list > 0)
    notices.push([`${who} updated your shared lists`, `${list} ${list === 1 ? 'change' : 'changes'}`]);
  if (settings.ownUploads && own > 0)
    notices.push([
      own === 1 ? '📱 A moment from your phone landed' : `📱 ${grouped(own)} moments from your phone landed`,
      'Safely in the family archive on this computer',
    ]);
  return notices;
}
