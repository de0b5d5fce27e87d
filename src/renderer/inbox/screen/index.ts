// What the screen of the inbox brings to the page.

import { actions, withId, type Action } from '../../core/actions';
import { call, provide } from '../../core/hooks';
import { view } from '../../core/views';
import { checkEmail } from '../check';
import { _inboxTickDesk } from '../peek';
import { toggleRead } from '../toggle-read';
import { getContactName, saveEmailAsContact, saveSenderAsContact } from './contacts';
import { deleteInboxItem, dismissInbox, reopenInbox } from './dealt-with';
import type { Elsewhere } from './email-card';
import { dismissCalendarBanner, fileEmailToFolder } from './folder';
import { toggleDateEdit, writtenIn } from './date-row';
import { saveInboxReplyAsLetter } from './reply';
import * as toCalendar from './to-calendar';
import { onInboxSearch, renderInbox, setInboxFilter, updateInboxBadge } from './view';

export function inboxScreen(): void {
  view('inbox', (isOpened) => {
    renderInbox();
    if (isOpened) void _inboxTickDesk();
  });
  provide({ updateInboxBadge, getContactName });
  actions({
    checkMail: () => checkEmail(false),
    emailSettings: () => call('openEmailSetup'),
    setInboxFilter: withId(setInboxFilter),
    onInboxSearch: (field) => onInboxSearch((field as HTMLInputElement).value),
    leadToMail: ({ dataset: { deed, id = '', folder } }) => call(deed as Elsewhere, id, folder),
  });
  // Their controls name the e-mail in `data-id`.
  actions({
    toggleRead: withId(toggleRead),
    dismissInbox: withId(dismissInbox),
    reopenInbox: withId(reopenInbox),
    deleteInboxItem: withId(deleteInboxItem),
    saveInboxReplyAsLetter: withId(saveInboxReplyAsLetter),
    dismissCalendarBanner: withId(dismissCalendarBanner),
    fileEmailToFolder: ({ dataset: { id = '', folder = '' } }) => fileEmailToFolder(id, folder),
    saveSenderAsContact: withId(saveSenderAsContact),
    saveEmailAsContact: ({ dataset: { id = '', email = '', name = '' } }) =>
      saveEmailAsContact(id, email, name),
  });
  // Theirs stand in a row that names the e-mail in `data-id` and the place of the date in `data-at`.
  actions({
    toggleDateEdit,
    approveProposal: withDate((id, at, row) => {
      const written = writtenIn(row);
      return written && toCalendar.approveProposal(id, at, written);
    }),
    dismissSuggestionDate: withDate(toCalendar.dismissSuggestionDate),
    restoreSuggestionDates: withId(toCalendar.restoreSuggestionDates),
  });
}

function withDate(run: (id: string, at: number, row: HTMLElement | null) => unknown): Action {
  return (control) => {
    const row = control.closest<HTMLElement>('[data-at]');
    const { id = '', at = '' } = row?.dataset ?? {};
    return run(id, Number(at), row);
  };
}
