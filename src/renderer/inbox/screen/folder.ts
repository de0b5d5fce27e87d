// Where an e-mail belongs, once its dates are on the calendar.

import type { InboxItem } from '../../../shared/document';
import { call } from '../../core/hooks';
import { matchSenderRule } from '../../core/family/sender-rules';
import { folderByWords } from '../analysis';
import { writerEmail } from '../item';
import { itemById, keepSilently } from './record';

const OTHERWISE = 'Letters & Cards';

/** Where its sender's mail went before, or else where its words point. */
export function suggestFolderForEmail(item: InboxItem): string {
  try {
    const known = matchSenderRule(writerEmail(item))?.folder.name;
    return known || folderByWords(item, item.text ?? '').folder || OTHERWISE;
  } catch (error) {
    console.warn('No folder could be suggested for an e-mail:', error);
    return OTHERWISE;
  }
}

/** The filing adds none of the e-mail's dates: the parent has chosen those that are on the calendar. */
export async function fileEmailToFolder(id: string, folder: string): Promise<void> {
  await call('fileEmailInKinhaven', id, { folder, withoutDates: true });
}

export async function dismissCalendarBanner(id: string): Promise<void> {
  const item = itemById(id);
  if (!item) return;
  item.calendarBannerDismissed = true;
  await keepSilently();
}
