// The dates that an e-mail names, a row each: when, what, and the way onto the family's calendar.

import type { InboxItem, Proposal } from '../../../shared/document';
import { $ } from '../../core/basics';
import { html, type Html } from '../../core/markup';
import { _calMatchDesk } from '../../calendar/match';
import { whoseDate } from '../children';
import { _isPastDateDesk, _mismatchNoteDesk, _rangeLabelDesk, _recurLabelDesk } from './date-words';
import { dateEditor, waysOntoCalendar } from './date-row';

export interface Row {
  isPast: boolean;
  row: Html;
}

export function proposalRows(item: InboxItem): Html {
  const { id, proposals = [] } = item;
  return _foldPastRowsDesk(
    proposals.map((proposal, i) => ({ isPast: _isPastDateDesk(proposal), row: rowOf(item, proposal, i) })),
    id,
  );
}

/** Dates that have passed fold away behind a line. */
export function _foldPastRowsDesk(rows: readonly Row[], key: string): Html {
  const past = rows.filter(({ isPast }) => isPast);
  const coming = rows.filter(({ isPast }) => !isPast);
  return html`${coming.length > 0 && html`<div class="mail-dates">${coming.map(({ row }) => row)}</div>`}
  ${
    past.length > 0 &&
    html`<details class="past-dates" data-key="past">
      <summary>
        ${past.length === 1 ? '1 date' : `${past.length} dates`} already gone · <span class="link">show</span>
      </summary>
      <div class="mail-dates" id="pastd-${key}">${past.map(({ row }) => row)}</div>
    </details>`
  }`;
}

/** The rows whose fields are open. The inbox is drawn again while somebody writes in them. */
const opened = new Set<string>();

/** Opens or closes the fields in which a date is corrected before it goes onto the calendar. */
export function toggleProposalEdit(id: string, i: number): void {
  const name = `dedit-${id}-${i}`;
  const editor = $(name);
  if (!editor) return;
  editor.hidden = !editor.hidden;
  if (editor.hidden) {
    opened.delete(name);
  } else {
    opened.add(name);
    editor.querySelector('input')?.focus();
  }
}

function rowOf(item: InboxItem, p: Proposal, i: number): Html {
  const { id } = item;
  const { title, ctx, added } = p;
  const mismatch = _mismatchNoteDesk(p);
  return html`<div
    class="mail-date"
    data-key="date-${i}"
    data-id="${id}"
    data-at="${i}"
    ${ctx && html`title="📄 ${ctx}"`}
  >
    <span class="quiet">${whenOf(p)}</span>
    <span>
      <b>${title}</b>
      ${mismatch && html`<span class="warn" title="${mismatch}">⚠️ weekday</span>`}
    </span>
    ${added ? html`<span class="good">✓ On calendar</span>` : html`${ways(item, p)} ${editorOf(`dedit-${id}-${i}`, p)}`}
  </div>`;
}

function whenOf(p: Proposal): Html {
  const { date, time, timeEnd } = p;
  const series = _recurLabelDesk(p);
  const hours = time ? ` at ${time}${timeEnd ? `–${timeEnd}` : ''}` : '';
  return html`${p.recurring && `↻ ${series} from `}<span class="day">${date}</span
    >${_rangeLabelDesk(p)}${hours}`;
}

function ways(item: InboxItem, p: Proposal): Html {
  const { title, date, time } = p;
  const confidence = _calMatchDesk({ title, date, time: time || null }, whoseDate(item, p))?.confidence;
  return waysOntoCalendar({
    name: title,
    isOnCalendar: confidence === 'same',
    edit: 'toggleProposalEdit',
    editHint: 'Tweak before saving',
    add: 'approveProposal',
    addHint:
      confidence === 'similar' &&
      '≈ Similar event already on the calendar that day — this checks with you first',
  });
}

function editorOf(name: string, proposal: Proposal): Html {
  return dateEditor(name, proposal, { save: 'approveProposalEdited', isOpen: opened.has(name) });
}
