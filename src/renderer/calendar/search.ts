// The search box above the calendar: a year back and a year ahead, what is near today before the rest.

import { _to12, fmtDate, getTodayStr, numberOfDay, _ymdLocal } from '../../shared/days';
import type { DayText } from '../../shared/document';
import { $, kidById } from '../core/basics';
import { call } from '../core/hooks';
import { html, render } from '../core/markup';
import { expandCalEvents, type Occurrence } from './occurrences';
import { childOf } from './owners';

const MOST_HITS = 40;

export function calSearch(q: string): void {
  const text = q.trim().toLowerCase();
  const box = $('calSearchResults');
  if (!box) return;
  box.hidden = text.length < 2;
  if (box.hidden) return render(box, html``);
  const hits = found(text);
  render(box, hits.length ? html`${hits.map(hitRow)}` : html`<p class="faint small">No matching events.</p>`);
  showNext(box, hits);
}

/** The list begins long ago, and who searches mostly wants the next time. */
function showNext(box: HTMLElement, hits: readonly Occurrence[]): void {
  const today = getTodayStr();
  const rows = [...box.querySelectorAll<HTMLElement>('.cal-hit')];
  const next = rows[hits.findIndex(({ date }) => date >= today)] ?? rows.at(-1);
  box.scrollTop = next ? next.offsetTop - rows[0]!.offsetTop : 0;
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
  const hits = expandCalEvents(from, to, ({ title, notes }) =>
    `${title ?? ''}\n${notes ?? ''}`.toLowerCase().includes(text),
  );
  const today = numberOfDay(_ymdLocal(now));
  const distance = ({ date }: Occurrence): number => Math.abs(numberOfDay(date) - today);
  const near = new Set(hits.toSorted((a, b) => distance(a) - distance(b)).slice(0, MOST_HITS));
  return hits.filter((hit) => near.has(hit));
}

function hitRow(hit: Occurrence) {
  const { date, time, title } = hit;
  const child = kidById(childOf(hit))?.name;
  return html`<button class="cal-hit" data-do="calSearchGo" data-date="${date}">
    <time>${fmtDate(date)}${time && ` ${_to12(time)}`}</time> ${title}${child && ` · ${child}`}
  </button>`;
}
