// What the calendar's four views bring to the page.

import { actions, withId } from '../../core/actions';
import { toast } from '../../core/basics';
import { provide } from '../../core/hooks';
import { view } from '../../core/views';
import { saidHere } from '../../sharing/stays-here';
import { openBumpChooser } from '../actions';
import { openCalEventModal } from '../form';
import { _calEventById } from '../occurrences';
import { removeCalEvent } from '../store';
import type { CalView } from './cursor';
import { _dvDropped, EVENT_GONE } from './drag';
import { calFeedEarlier } from './feed';
import { _calShowSaved } from './saved';
import {
  calendarToday,
  calJumpToDate,
  calNavNext,
  calNavPrev,
  calOpenDay,
  renderCalendar,
  setCalView,
} from './view';

export function calendarViews(): void {
  view('calendar', renderCalendar);
  provide({ calJumpToDate, _calShowSaved });
  actions({
    setCalView: ({ dataset }) => setCalView(dataset['key'] as CalView),
    calNavPrev,
    calNavNext,
    calendarToday,
    calJumpToDate: ({ dataset }) => calJumpToDate(dataset['date'] ?? ''),
    // A year that is still being typed is out of the field's range.
    pickCalDate: (field) =>
      (field as HTMLInputElement).checkValidity() && calJumpToDate((field as HTMLInputElement).value),
    calOpenDay: ({ dataset }) => calOpenDay(dataset['date'] ?? ''),
    calFeedEarlier,
    addCalOnDay: ({ dataset }) => addCalOnDay(dataset['date'] ?? '', dataset['time']),
    openCalBlock: ({ dataset }) => openCalBlock(dataset['eventId'] ?? ''),
    openBumpChooser: withId(openBumpChooser),
    deleteCalRow: withId(deleteCalRow),
  });
  for (const kind of ['dragover', 'drop'] as const) window.addEventListener(kind, ignoreStrayFile);
}

/** Begins an event on a day, and at a time when one is given. */
function addCalOnDay(date: string, time?: string): void {
  if (!_dvDropped) openCalEventModal({ date, ...(time && { time }) });
}

function openCalBlock(id: string): void {
  if (_dvDropped) return;
  const event = _calEventById(id);
  if (event) openCalEventModal({ eventId: event.id });
  else toast(EVENT_GONE);
}

async function deleteCalRow(id: string): Promise<void> {
  const event = _calEventById(id);
  if (event && (await removeCalEvent(event.id))) toast(saidHere('Event deleted'));
}

/** A file that no control takes must not replace the page. */
function ignoreStrayFile(event: DragEvent): void {
  const { target, dataTransfer } = event;
  if (event.defaultPrevented || !dataTransfer?.types?.includes('Files')) return;
  if (target instanceof Element && target.closest('input[type="file"]')) return;
  event.preventDefault();
  dataTransfer.dropEffect = 'none';
}
