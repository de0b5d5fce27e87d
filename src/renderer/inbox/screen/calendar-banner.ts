// What to do with an e-mail whose date has just gone onto the calendar.

import type { InboxItem } from '../../../shared/document';
import { html, type Html } from '../../core/markup';
import { peopleWithEmail } from '../../people/contacts';
import { writerOf } from './contacts';
import { factsIn } from './event-notes';
import { suggestFolderForEmail } from './folder';

export function calendarBanner(item: InboxItem): Html | null {
  const { id, calendarAdded, filed, calendarBannerDismissed } = item;
  if (!calendarAdded || filed || calendarBannerDismissed) return null;
  const { place, bring, cost, rsvp } = factsIn(item);
  const facts = [place && `📍 ${place}`, bring && `📝 ${bring}`, cost && `💲 ${cost}`, rsvp && `✉️ ${rsvp}`]
    .filter(Boolean)
    .join(' · ');
  const folder = suggestFolderForEmail(item);
  return html`<div class="banner done" data-key="next">
    <p><b>✓ Saved to your calendar</b></p>
    ${facts && html`<p class="quiet">${facts}</p>`}
    <div class="row">
      What next?
      <div class="row">
        ${contactOffer(item)}
        <button class="button small" data-do="fileEmailToFolder" data-id="${id}" data-folder="${folder}">
          📥 File in ${folder}
        </button>
        <button class="button small bad" data-do="deleteInboxItem" data-id="${id}">🗑 Delete</button>
        <button class="button small bare" data-do="dismissCalendarBanner" data-id="${id}">
          Leave it here
        </button>
      </div>
    </div>
  </div>`;
}

function contactOffer(item: InboxItem): Html | null {
  const { name, email } = writerOf(item);
  if (!email || peopleWithEmail(email).length) return null;
  const [firstName] = name.trim().split(/[\s@]/);
  return html`<button class="button small" data-do="saveSenderAsContact" data-id="${item.id}">
    ➕ Save ${firstName || 'sender'} as contact
  </button>`;
}
