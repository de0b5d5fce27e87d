// What the calendar's events bring to the page. The views that show them are in `views/`.

import { actions, withId } from '../core/actions';
import { provide } from '../core/hooks';
import { bumpCalEvent, bumpToChosenDay, toggleCalDone } from './actions';
import './calendar.css';
import * as form from './form';
import { selectCalWhoKid, toggleCalWho } from './form-owner';
import { _calEventById } from './occurrences';
import { setCalWhoFilter } from './owners';
import { calSearch, calSearchGo } from './search';

export function calendar(): void {
  const { openCalEventModal } = form;
  provide({ openCalEventModal });
  actions({
    addCalendarEventUI: () => openCalEventModal(),
    openCalEvent(element) {
      const stands = element.closest<HTMLElement>('[data-event-id]');
      const event = _calEventById(stands?.dataset['eventId'] ?? '');
      if (event) openCalEventModal({ eventId: event.id });
    },
    toggleCalDone: ({ dataset }) => toggleCalDone(dataset['id'] ?? '', dataset['date'] ?? ''),
    bumpCalEvent: ({ dataset }) => bumpCalEvent(dataset['id'] ?? '', dataset['date'] ?? ''),
    bumpToChosenDay: withId(bumpToChosenDay),
    setCalWhoFilter: withId(setCalWhoFilter),
    calSearch: (field) => calSearch((field as HTMLInputElement).value),
    calSearchGo: ({ dataset }) => calSearchGo(dataset['date'] ?? ''),

    saveCalendarEvent: form.saveCalendarEvent,
    updateCalSelected: form.updateCalSelected,
    toggleCalWho: withId((id) => toggleCalWho(id === 'coparent' ? 'coparent' : 'admin')),
    selectCalWhoKid: withId(selectCalWhoKid),
    toggleCalWeekdayRow: form.toggleCalWeekdayRow,
    toggleWeekdayChip: form.toggleWeekdayChip,
    setCalScope: withId(form.setCalScope),
    toggleCalDoneFromModal: form.toggleCalDoneFromModal,
    bumpCalFromModal: form.bumpCalFromModal,
    deleteCalFromModal: form.deleteCalFromModal,
  });
}
