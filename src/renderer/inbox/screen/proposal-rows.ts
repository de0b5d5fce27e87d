// The dates that an e-mail names, a row each: when, what, and the way onto the family's calendar.

import type { InboxItem, Proposal } from '../../../shared/document';
import { html, type Html } from '../../core/markup';
import { onCalendar } from '../entries';
import { asWritten } from '../proposals';
import { _isPastDateDesk, _rangeLabelDesk, _recurLabelDesk } from '../date-words';
import { dateEditor, dateName, dateRow, waysOntoCalendar } from './date-row';

export interface Row {
  isPast: boolean;
  row: Html;
}

export function proposalRows(item: InboxItem): Html {
  const { id, proposals = [] } = item;
  const rows = proposals.map((proposal, i) => {
    const isPast = _isPastDateDesk(asWritten(proposal));
    return { isPast, row: rowOf(item, proposal, i), isShown: !proposal.dismissed };
  });
  return _foldPastRowsDesk(
    rows.filter(({ isShown }) => isShown),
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

function rowOf(item: InboxItem, proposal: Proposal, i: number): Html {
  const p = asWritten(proposal);
  return dateRow(item, i, {
    hint: p.ctx && `📄 ${p.ctx}`,
    words: html`<span class="quiet">${whenOf(p)}</span> <span>${dateName(p)}</span>`,
    ways: !p.added && html`${ways(item, proposal)} ${dateEditor(`dedit-${item.id}-${i}`, p)}`,
  });
}

function whenOf(p: Proposal): Html {
  const { date, time, timeEnd } = p;
  const series = _recurLabelDesk(p);
  const hours = time ? ` at ${time}${timeEnd ? `–${timeEnd}` : ''}` : '';
  return html`${p.recurring && `↻ ${series} from `}<span class="day">${date}</span
    >${_rangeLabelDesk(p)}${hours}`;
}

function ways(item: InboxItem, proposal: Proposal): Html {
  const p = asWritten(proposal);
  const confidence = onCalendar(item, proposal, p)?.confidence;
  return waysOntoCalendar({
    name: p.title,
    isOnCalendar: confidence === 'same',
    editHint: 'Tweak before saving',
    addHint:
      confidence === 'similar' &&
      '≈ Similar event already on the calendar that day — this checks with you first',
  });
}
