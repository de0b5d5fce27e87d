// The hours in which a parent wants no notifications.

import type { NotifySettings } from '../../../shared/document';

export function _notifyQuietNow(
  { quiet, quietStart, quietEnd }: Partial<NotifySettings>,
  now = new Date(),
): boolean {
  if (!quiet) return false;
  const start = minutesOf(quietStart || '21:00');
  const end = minutesOf(quietEnd || '07:00');
  const at = now.getHours() * 60 + now.getMinutes();
  return start <= end ? at >= start && at < end : at >= start || at < end;
}

/** What can't be read counts as 0. */
function minutesOf(time: string): number {
  const [hours = 0, minutes = 0] = time.split(':').map((part) => parseInt(part, 10) || 0);
  return hours * 60 + minutes;
}
