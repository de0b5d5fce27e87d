// Brings the calendar to an event that was just saved or moved, and draws the eye to it.

import type { DayText } from '../../../shared/document';
import { state } from '../../core/state';
import { _calEventById } from '../occurrences';
import { _calWhoVisible, setCalWhoFilter } from '../owners';
import { _calView, chooseView, midnightOf, moveCursor } from './cursor';
import { _calFeedGoTo } from './feed';
import { showCursorDay } from './month';
import { renderCalendar } from './view';

/** Two glows, and a little. */
const PULSE = 2600;

export async function _calShowSaved(day: DayText, id: string): Promise<void> {
  if (!day) return renderCalendar();
  moveCursor(midnightOf(day));
  // Whoever looks at one child's days and adds an event of their own would miss it, and add it again.
  const event = _calEventById(id);
  if (event && !_calWhoVisible(event)) setCalWhoFilter('all');
  // Saved from another view: the calendar is there when it is opened.
  if (state.view !== 'calendar') return chooseView(_calView);
  renderCalendar();
  if (_calView === 'day') _calFeedGoTo(day);
  showCursorDay();
  if (!id || _calView === 'week') return;
  const marked = document.querySelectorAll(`#calScroller [data-event-id="${CSS.escape(id)}"]`);
  if (_calView === 'agenda') marked[0]?.scrollIntoView({ block: 'center' });
  for (const element of marked) element.classList.add('pulse');
  setTimeout(() => {
    for (const element of document.querySelectorAll('.pulse')) element.classList.remove('pulse');
  }, PULSE);
}
