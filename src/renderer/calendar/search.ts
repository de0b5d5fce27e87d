// The search box above the calendar: a year back and a year ahead.

import { _to12, fmtDate } from '../../shared/days';
import type { DayText } from '../../shared/document';
import { $, kidById } from '../core/basics';
import { call } from '../core/hooks';
import { html, render } from '../core/markup';
import { expandCalEvents, type Occurrence } from './occurrences';

const MOST_HITS = 40;

export function calSearch(q: string): void {
  const text = q.trim().toLowerCase();
  const box = $('calSearchResults');
  if (!box) return;
  box.hidden = text.length < 2;
  if (box.hidden) return render(box, html``);
  const hits = found(text);
  render(box, hits.length ? html`${hits.map(hitRow)}` : html`<p class="faint small">No matching events.</p>`);
}

export function calSearchGo(day: DayText): void {
  const field = $<HTMLInputElement>('calSearchInput');
  if (field) field.value = '';
  calSearch('');
  call('calJumpToDate', day);
}

function found(text: string, now = new Date()): Occurrence[] {
  const [from, to] = [new Date(now), new Date(now)];
  from.setFullYear(now.getFullYear() - 1);
  to.setFullYear(now.getFullYear() + 1);
  return expandCalEvents(from, to, ({ title, notes }) =>
    `${title ?? ''}\n${notes ?? ''}`.toLowerCase().includes(text),
  ).slice(0, MOST_HITS);
}

function hitRow({ date, time, title, kidId }: Occurrence) {
  const child = kidById(kidId)?.name;
  return html`<button class="cal-hit" data-do="calSearchGo" data-date="${date}">
    <time>${fmtDate(date)}${time && ` ${_to12(time)}`}</time> ${title}${child && ` · ${child}`}
  </button>`;
}
