// The Health view: whom it shows, what is coming up, how a child grows, the last doses, and the records themselves.

import type { Moment } from '../../shared/document';
import { $, agoText } from '../core/basics';
import { fmtWhen, toDate } from '../core/dates';
import { chip } from '../core/forms/fields';
import { html, lines, update, type Html } from '../core/markup';
import { _photoFlag, _photoSrc } from '../core/outbox';
import './health.css';
import { whenOf } from '../moments/moment';
import { notHere } from '../moments/not-here';
import { _healthDefaultScope, shareKey } from '../sharing/scopes';
import { hidingWords, sharedWords } from '../sharing/stays-here';
import { _hkind } from './kinds';
import { _healthFound, _healthMembers, healthKid, personName, selectedName } from './people';
import {
  _healthEvents,
  _healthExtraSummary,
  doseGiven,
  dueRecords,
  growthOf,
  isRecord,
  latestDoses,
  type Metric,
} from './records';

const LISTED = 80;
/** So many more each time that a parent asks for older ones. */
const LISTED_MORE = 300;
const DOSES = 6;
/** A dose younger than this is marked: the next may be too early. */
const RECENT = 4 * 60 * 60 * 1000;

export function renderHealth(): void {
  const items = _healthEvents(healthKid());
  update(
    $('view-health'),
    html`<header class="head">
        <div>
          <h1>Health</h1>
          <p>a long-term record for each child — never medical advice</p>
        </div>
      </header>
      ${people()}
      <div class="health-bar">
        ${shareBar()}
        <button class="button gold" data-do="openHealthRecord">➕ Add a health record</button>
        <button class="button" data-do="openHealthMed">💊 Quick-log a dose</button>
      </div>
      <div class="health-cards">${renderHealthDue(items)} ${renderHealthGrowth(items)} ${recentDoses()}</div>
      ${renderHealthList(items)}
      <p class="health-note">
        Kinhaven records what you tell it and reads it back — it never recommends medicines, doses, or
        treatment. For any medical guidance always follow the packet or ask your doctor or pharmacist.
      </p>`,
  );
}

function people(): Html {
  const selected = healthKid();
  const person = (id: string, label: string): Html => chip('selectHealthKid', id, label, id === selected);
  return html`<div class="chips" role="group" aria-label="Whose health?">
    ${person('', '👪 Family')} ${_healthMembers().map(({ id, name }) => person(id, name))}
    <button class="chip" data-do="switchView" data-view="family">＋ Add child</button>
  </div>`;
}

const SHARING = { shared: '👪 Shared with co-parent', private: '🔒 Private to me' };

function shareBar(): Html {
  const selected = healthKid();
  const scope = _healthDefaultScope(selected);
  // Below stand everybody's records then, and each person has a default of their own.
  const others = selected ? [] : _healthMembers().filter(({ id }) => _healthDefaultScope(id) !== scope);
  const person = { id: shareKey(selected) };
  return html`<p class="sharing">
    Sharing for ${selectedName('the family')}:
    <button
      class="button small"
      data-do="toggleHealthChildShare"
      title="${hidingWords('Health is shared with your co-parent unless you make it private to you', person)}"
    >
      ${SHARING[scope]}
    </button>
    ${
      others.length > 0 &&
      html`<span>
        ${others.map(({ name }) => name).join(', ')}: ${SHARING[scope === 'shared' ? 'private' : 'shared']}
      </span>`
    }
  </p>`;
}

function renderHealthDue(items: readonly Moment[]): Html | null {
  const due = dueRecords(items);
  if (!due.length) return null;
  return html`<section class="card panel" id="healthDue">
    <h2>Coming up</h2>
    <ul>
      ${due.map(({ record, when, isOverdue }) => {
        const { icon, label } = _hkind(record.hkind);
        return html`<li data-key="${record.id}">
          <span aria-hidden="true">${icon}</span>
          <div>
            <b>${record.title || label}</b>
            <small><span class="${isOverdue && 'bad'}">${when}</span> · ${personName(record.kidId)}</small>
          </div>
          <button class="link" data-do="addHealthToCalendar" data-id="${record.id}">
            📅 Add to calendar
          </button>
        </li>`;
      })}
    </ul>
  </section>`;
}

function renderHealthGrowth(items: readonly Moment[]): Html | null {
  const metrics = healthKid() ? growthOf(items) : null;
  if (!metrics) return null;
  return html`<section class="card panel" id="healthGrowth">
    <h2>Growth</h2>
    ${
      metrics.length
        ? html`<div class="metrics">${metrics.map(metricOf)}</div>`
        : html`<p class="quiet">Add growth records (weight / height / head) to see the chart.</p>`
    }
  </section>`;
}

function metricOf({ label, unit, colour, points }: Metric): Html {
  return html`<div>
    <small>${label}</small>
    <b>${points.at(-1)?.[1]} ${unit}</b>
    ${_sparkline(points, colour)}
  </div>`;
}

/** One line through the points, 160 by 46 with a margin of 5. A single point draws nothing. */
export function _sparkline(points: readonly (readonly [number, number])[], colour: string): Html {
  const times = points.map(([time]) => time);
  const values = points.map(([, value]) => value);
  const [first, last] = [Math.min(...times), Math.max(...times)];
  const [least, most] = [Math.min(...values), Math.max(...values)];
  const dots = points.map(([time, value]) => [
    (last === first ? 5 : 5 + ((time - first) / (last - first)) * 150).toFixed(1),
    (most === least ? 23 : 41 - ((value - least) / (most - least)) * 36).toFixed(1),
  ]);
  return html`<svg width="160" height="46" viewBox="0 0 160 46" aria-hidden="true">
    ${
      dots.length > 1 &&
      html`<polyline
          points="${dots.map((dot) => dot.join(',')).join(' ')}"
          fill="none"
          stroke="${colour}"
          stroke-width="1.6"
        />
        ${dots.map(([x, y]) => html`<circle cx="${x}" cy="${y}" r="2.2" fill="${colour}" />`)}`
    }
  </svg>`;
}

function recentDoses(now = Date.now()): Html | null {
  const doses = latestDoses(healthKid()).slice(0, DOSES);
  if (!doses.length) return null;
  return html`<section class="card panel" id="healthDoses">
    <h2>Recent doses</h2>
    <ul>
      ${doses.map(({ id, kidId, med, ts = '' }) => {
        const isRecent = now - toDate(ts).getTime() < RECENT;
        return html`<li data-key="${id}">
          <span aria-hidden="true">💊</span>
          <div>
            <b>${med?.name}${med?.dose && ` · ${med.dose}`}</b>
            <small>
              <bdi>${personName(kidId)}</bdi> ·
              <span class="${isRecent && 'warn'}">
                ${isRecent && '⚠️ '}${agoText(toDate(ts).getTime(), now)} — ${fmtWhen(ts)}
              </span>
            </small>
          </div>
        </li>`;
      })}
    </ul>
  </section>`;
}

function renderHealthList(items: readonly Moment[]): Html {
  if (!items.length) {
    const missing = notHere();
    if (missing) return html`<div class="empty" id="healthEmpty">${missing}</div>`;
    const who = healthKid() && ` for ${selectedName('')}`;
    return html`<div class="empty" id="healthEmpty">
      <p class="caption">
        No health records yet${who}. Add immunisations, appointments, growth, allergies, letters — everything
        in one place.
      </p>
    </div>`;
  }
  const found = items.findIndex(({ id }) => id === _healthFound);
  const listed = items.slice(0, Math.max(LISTED, found + 1));
  const more = items.slice(listed.length, listed.length + LISTED_MORE);
  return html`<section id="healthList">
    <h2>Records</h2>
    <div class="card">${listed.map(rowOf)}</div>
    ${
      more.length > 0 &&
      html`<button class="button" data-do="showOlderHealth" data-id="${more.at(-1)!.id}">
        Show older records
      </button>`
    }
  </section>`;
}

function rowOf(item: Moment): Html {
  const { id, kidId, text } = item;
  const { icon, label, title } = headOf(item);
  const summary = isRecord(item) && _healthExtraSummary(item);
  return html`<article class="health-row" data-key="${id}">
    <span class="icon" title="${label}">${icon}</span>
    <div>
      <p class="when">
        <time>${whenOf(item)}</time> · ${personName(kidId)} ${isRecord(item) && scopeBadge(item)}
      </p>
      <h3>${title}</h3>
      ${summary && html`<p class="facts">${summary}</p>`}
      ${isRecord(item) && text && html`<p class="notes">${lines(text)}</p>`}
      <p class="acts">${fileOf(item)} ${deedsOf(item)}</p>
    </div>
  </article>`;
}

function headOf(item: Moment): { icon: string; label: string; title: string } {
  if (isRecord(item)) {
    const { icon, label } = _hkind(item.hkind);
    return { icon, label, title: item.title || label };
  }
  const { text } = item;
  if (item.type === 'medicine') {
    const med = doseGiven(item);
    const title = [med?.name, med?.dose].filter(Boolean).join(' — ');
    return { icon: '💊', label: 'Dose', title: title || text || 'Dose' };
  }
  return { icon: '🩹', label: 'Note', title: text || '(note)' };
}

function scopeBadge(record: Moment): Html {
  const { id, scope } = record;
  const [label, hint] =
    scope === 'shared'
      ? [
          sharedWords('👪 Shared', record),
          sharedWords(hidingWords('Shared with your co-parent — tap to make private', record), record),
        ]
      : ['🔒 Private', hidingWords('Private to you — tap to share with your co-parent', record)];
  return html`<button class="tag" data-do="toggleHealthRecordScope" data-id="${id}" title="${hint}">
    ${label}
  </button>`;
}

function fileOf({ id, photo, attachment }: Moment): Html | null {
  if (_photoSrc(photo)) return deed('openHealthPhoto', id, '📷 photo');
  if (_photoFlag(photo)) return html`<span>📷 photo on its way</span>`;
  if (!attachment) return null;
  const name = `📄 ${attachment.name || 'document'}`;
  if (attachment.path) return deed('openHealthDocument', id, name);
  // Of a document only the name travels.
  return html`<span>${name} — on the computer that added it</span>`;
}

function deedsOf(item: Moment): Html | null {
  const { id } = item;
  const move = deed('openSaveToFolder', id, '📁 move');
  if (!isRecord(item)) return item.folderId === 'health' ? move : null;
  return html`${deed('openHealthRecord', id, '✏️ edit')} ${move}
  ${deed('deleteEventConfirm', id, '🗑 delete', 'delete')}`;
}

function deed(action: string, id: string, label: string, className = ''): Html {
  return html`<button class="${className}" data-do="${action}" data-id="${id}">${label}</button>`;
}
