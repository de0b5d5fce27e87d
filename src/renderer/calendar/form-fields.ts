// The markup of the event form, filled with an event.

import { chip } from '../core/forms/fields';
import { html, type Html, type Value } from '../core/markup';
import type { CalendarEvent } from '../../shared/document';
import { dateField } from '../core/forms/date-field';
import { archiveWords, sharedRecordWords } from '../sharing/stays-here';
import { _calRecLabel, WD_SHORT } from './labels';

// prettier-ignore
const TYPES = ['activity', 'school', 'appointment', 'sport', 'birthday', 'holiday', 'custody', 'reminder'];

const REPEATS: [string, string][] = [
  ['', 'None'],
  ['daily', 'Daily'],
  ['weekly', 'Weekly'],
  ['every-other-week', 'Every 2 weeks'],
  ['monthly', 'Monthly'],
  ['yearly', 'Yearly'],
  ['weekdays', 'Specific weekdays…'],
];

const HOW_OFTEN: [number, string][] = [
  [1, 'Every week'],
  [2, 'Every 2 weeks'],
  [4, 'Every month (every 4 weeks)'],
];

/**
 * `isStored` tells an event that is on the calendar from one that is being added, `isHalf` a series whose other days are one of
 * their own.
 */
export function formFields(event: Partial<CalendarEvent>, isStored: boolean, isHalf: boolean): Html {
  const { title, date, time, timeEnd, type, notes, scope, done } = event;
  const recurring = event.recurring || '';
  const every = event.recEvery || 1;
  const isOneOff = isStored && !recurring;
  return html`<form data-on-submit="saveCalendarEvent" novalidate autocomplete="off">
    <header class="titled">
      <h2 id="calModalTitle">${isStored ? 'Edit event' : 'Add event'}</h2>
      ${button('closeDialog', '×', 'sign', html`aria-label="Close"`)}
    </header>

    <div class="cal-fields">
      ${labelled(
        'Select date',
        html`${dateField({ id: 'calDate', value: date }, html`data-on-input="updateCalSelected"`)}<small
            id="calSelected"
          ></small>`,
      )}
      ${labelled(
        'Title',
        html`<input
          id="calTitle"
          class="field"
          placeholder="e.g. Soccer game"
          value="${title}"
          ${!isStored && 'autofocus'}
        />`,
        'wide',
      )}
      <div class="labelled whole" role="group" aria-labelledby="calWhoLabel">
        <span id="calWhoLabel">Whose event?</span>
        <div id="calWhoChips" class="chips"></div>
        <small>Tap both parents for a joint event, or pick a child for their own schedule.</small>
      </div>
      ${labelled(
        'Type',
        html`<input
            id="calType"
            class="field"
            list="calTypes"
            placeholder="Activity, School, Sport… or type your own"
            value="${type}"
          />
          <datalist id="calTypes">${TYPES.map((each) => html`<option value="${each}"></option>`)}</datalist>`,
        'half',
      )}
      ${labelled('Start time (optional)', timeField('calTime', time), 'short')}
      ${labelled('End time (optional)', timeField('calTimeEnd', timeEnd), 'short')}
      ${labelled(
        'Repeats',
        html`<select id="calRecurring" class="field" data-on-change="toggleCalWeekdayRow">
          ${options(REPEATS, recurring, _calRecLabel(event))}
        </select>`,
      )}
      <div id="calWeekdayRow" ${recurring !== 'weekdays' && 'hidden'}>
        <div class="labelled wide" role="group" aria-labelledby="calWeekdaysLabel">
          <span id="calWeekdaysLabel">On these days</span>
          <div id="calWeekdays" class="chips">
            ${[1, 2, 3, 4, 5, 6, 0].map((day) =>
              chip('toggleWeekdayChip', String(day), WD_SHORT[day], !!event.byWeekday?.includes(day)),
            )}
          </div>
          ${isHalf && html`<small>Its other days are an event of their own: change or delete both.</small>`}
        </div>
        ${labelled(
          'How often',
          html`<select id="calWdEvery" class="field">
            ${options(HOW_OFTEN, every, `Every ${every} weeks`)}
          </select>`,
        )}
      </div>
      ${labelled(
        'Notes (optional)',
        html`<textarea
          id="calNotes"
          class="field"
          rows="2"
          placeholder="e.g. Bring togs and a towel · gate code 4471 · Dr Lee, room 3"
        >
${notes}</textarea>`,
        'wide',
      )}
      <div class="labelled whole" role="group" aria-labelledby="calScopeLabel">
        <span id="calScopeLabel">Visibility</span>
        <div id="calScopeChips" class="chips">
          ${chip('setCalScope', 'shared', sharedRecordWords('👪 Shared', isStored ? (event as CalendarEvent) : null), scope !== 'private')}
          ${chip('setCalScope', 'private', '🔒 Private to me', scope === 'private')}
        </div>
        <small
          >${
            archiveWords('add or change') ||
            'Shared events sync to your co-parent & phone. Private events stay on this computer only.'
          }</small
        >
      </div>
    </div>

    <footer class="end">
      <p id="calError" class="error" role="alert" hidden>
        The event couldn’t be saved on this computer. Please try again.
      </p>
      ${
        isOneOff &&
        html`${button('toggleCalDoneFromModal', done ? '↩\uFE0E Not done' : '✓ Mark done', 'button', html`id="calDoneBtn"`)}
        ${button(
          'bumpCalFromModal',
          '⤵ Bump a day',
          'button',
          html`id="calBumpBtn" title="Move it to a new day"`,
        )}`
      }
      ${isStored && button('deleteCalFromModal', 'Delete', 'button bad', html`id="calDeleteBtn"`)}
      ${button('closeDialog', 'Cancel', 'button bare')}
      <button class="button gold">Save</button>
    </footer>
  </form>`;
}

function labelled(label: string, field: Html, width = ''): Html {
  return html`<label class="labelled ${width}"><span>${label}</span>${field}</label>`;
}

/** The field refuses seconds, which some records have. */
function timeField(id: string, time: string | null | undefined): Html {
  return html`<input id="${id}" class="field" type="time" step="60" value="${time?.slice(0, 5)}" />`;
}

/** What is chosen stands among the choices, also when the form doesn't offer it: a save must not lose it. */
function options<T extends string | number>(offered: [T, string][], chosen: T, ownLabel: string): Html {
  const own = offered.some(([value]) => value === chosen) ? [] : [[chosen, ownLabel] as const];
  return html`${[...offered, ...own].map(
    ([value, label]) => html`<option value="${value}" ${value === chosen && 'selected'}>${label}</option>`,
  )}`;
}

/** Never one that submits. */
function button(action: string, label: Value, className: string, more: Value = null): Html {
  return html`<button type="button" class="${className}" data-do="${action}" ${more}>${label}</button>`;
}
