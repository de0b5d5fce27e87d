// What a parent does with an event that is there: tick it off, or move it to another day.

import { _calAddDaysStr, fmtDate, getTodayStr } from '../../shared/days';
import type { DayText } from '../../shared/document';
import { attempt, toast } from '../core/basics';
import { dateField, datesAreWhole, dayIn } from '../core/forms/date-field';
import { writeDate } from '../core/dates';
import { openDialog, type Dialog } from '../core/forms/dialogs';
import { call } from '../core/hooks';
import { html } from '../core/markup';
import { state } from '../core/state';
import { refreshCurrentView } from '../core/views';
import { saidHere } from '../sharing/stays-here';
import { _calBaseId, _calEventById } from './occurrences';
import { changeCalEvent, shareCalEvent } from './store';

/** Ticks an occurrence on or off. Each day of a series has a tick of its own; for a one-off event the day may be blank. */
export async function toggleCalDone(id: string, ymd: DayText): Promise<void> {
  const event = await changeCalEvent(_calBaseId(id), ({ recurring, doneDates, done }) => {
    if (!recurring) return { done: !done };
    // The form ticks off one-off events; this one has become a series since it was opened.
    if (!ymd) return null;
    const ticked = doneDates ?? [];
    const others = ticked.filter((day) => day !== ymd);
    return { doneDates: others.length < ticked.length ? others : [...others, ymd].toSorted() };
  });
  if (!event) return;
  refreshCurrentView();
  shareCalEvent(event);
}

/** Asks for the new day of an event that didn't happen. A series keeps its own rhythm. */
export function openBumpChooser(id: string): void {
  const event = _calEventById(id);
  if (!event?.date || event.recurring) return;
  const today = getTodayStr();
  const weekday = (day: DayText): string => writeDate(day, { weekday: 'long' });
  const [tomorrow, after, nextWeek] = [1, 2, 7].map((days) => _calAddDaysStr(today, days)) as [
    DayText,
    DayText,
    DayText,
  ];
  const to = (day: DayText, label: string, gold = '') =>
    html`<button class="button ${gold}" data-do="bumpCalEvent" data-id="${event.id}" data-date="${day}">
      ${label}
    </button>`;
  chooser?.close();
  chooser = openDialog(
    html`<header class="titled">
        <h2><span class="arrow">⤵</span> Bump “${event.title}” to…</h2>
        <button class="sign" data-do="closeDialog" aria-label="Close">×</button>
      </header>
      <div class="stack">
        ${to(tomorrow, `Tomorrow · ${weekday(tomorrow)}`, 'gold')}
        ${to(after, `${weekday(after)} (in 2 days)`)} ${to(nextWeek, `Next ${weekday(nextWeek)} (in a week)`)}
      </div>
      <div class="cal-bump-day">
        ${dateField({ value: tomorrow }, html`min="${today}" aria-label="Another day"`)}
        <button class="button" data-do="bumpToChosenDay" data-id="${event.id}">Move</button>
      </div>`,
    { width: 400, onClose: () => (chooser = null) },
  );
}

let chooser: Dialog | null = null;

/** "Move": the day in the field beside it; none when the field is blank or holds a day that has passed. */
export async function bumpToChosenDay(id: string): Promise<void> {
  if (!datesAreWhole(chooser?.card)) return;
  const day = dayIn(chooser?.card.querySelector('input'));
  await bumpCalEvent(id, day < getTodayStr() ? '' : day);
}

export async function bumpCalEvent(id: string, ymd: DayText): Promise<void> {
  chooser?.close();
  if (!ymd) return toast('Pick a day first');
  const event = await changeCalEvent(_calBaseId(id), ({ recurring }) =>
    recurring ? null : { date: ymd, done: false },
  );
  if (!event) return;
  await showSaved(ymd, event.id);
  shareCalEvent(event);
  toast(saidHere(`⤵ Moved to ${fmtDate(ymd)}`));
}

/** The calendar goes to the day and draws the eye to the event; any other view that shows events follows. */
export async function showSaved(day: DayText, id: string): Promise<void> {
  // It is saved: a drawing that fails must not keep it from the other devices.
  await attempt('Showing a saved event', () => call('_calShowSaved', day, id));
  if (state.view !== 'calendar') refreshCurrentView();
}
