// Today, the family's front page: setting up, the folders, the mail that waits, and what the day holds.

import { counted } from '../../shared/counts';
import { _ymdLocal, getTodayStr } from '../../shared/days';
import type { Moment } from '../../shared/document';
import { _calDoneOn, expandCalEvents } from '../calendar/occurrences';
import { calWhoLabel, childOf } from '../calendar/owners';
import { $ } from '../core/basics';
import { fmtWhen, toDate } from '../core/dates';
import { call } from '../core/hooks';
import { html, render, update, type Html } from '../core/markup';
import { state } from '../core/state';
import { personName } from '../health/people';
import { latestDoses } from '../health/records';
import { CADENCE_DAYS, isNewsletterReady } from '../moments/readiness';
import { renderOnboardChecklist } from './checklist';
import { renderHomeInboxCards } from './mail';
import { _onboardAutoDetect } from './onboard';

const HOUR = 3_600_000;
/** The newsletter is announced in its last days. */
const ANNOUNCED_DAYS = 3;

interface Section {
  title: string;
  rows: Html[];
}

export function renderToday(): void {
  const view = $('view-today');
  if (!view?.childElementCount) render(view, frame());
  renderOnboardChecklist();
  void _onboardAutoDetect().then((ticked) => ticked && renderOnboardChecklist());
  call('renderFolderStrip');
  update($('todayGrid'), html`${renderHomeInboxCards()} ${dayOf(new Date())}`);
}

/** What the day holds, under the title of the first kind that has something. */
export function dayOf(now: Date): Html {
  const sections = [appointments(now), doses(now), newsletter(now)].filter(({ rows }) => rows.length);
  const [first] = sections;
  return first
    ? html`<section>
        <h2>${first.title}</h2>
        <ul class="card day">
          ${sections.map(({ rows }) => rows)}
        </ul>
      </section>`
    : html`<section class="card panel quiet-day">
        <span>😌</span>
        <p class="caption">No appointments scheduled for today</p>
        <p class="quiet">Quiet day ahead!</p>
      </section>`;
}

/** Blank for what is the whole family's. */
function nameOf(kidId: string | null | undefined): string {
  return kidId ? personName(kidId) : '';
}

/** Those that a phone noted, and the calendar's entries. */
function appointments(now: Date): Section {
  const today = getTodayStr(now);
  const noted = state.events
    .filter(({ type, ts }) => type === 'appointment' && !!ts && _ymdLocal(toDate(ts)) === today)
    .map(({ text, time, kidId }) => ({ text, time, who: nameOf(kidId), done: false }));
  const planned = expandCalEvents(new Date(`${today}T00:00:00.000`), new Date(`${today}T23:59:59.999`))
    .filter(({ date }) => date === today)
    .map((entry) => ({
      text: entry.title,
      time: entry.time,
      who: entry.who === 'both' ? '' : calWhoLabel(entry) || nameOf(childOf(entry) ?? entry.kidId),
      done: _calDoneOn(entry),
    }));
  const rows = [...noted, ...planned]
    .toSorted((a, b) => ((a.time || '') < (b.time || '') ? -1 : a.time === b.time ? 0 : 1))
    .map(
      ({ text, time, who, done }) =>
        html`<li class="${done && 'done'}">
          <span>${text}${time && ` at ${time}`}</span><small>${who || 'family'}</small>
        </li>`,
    );
  return { title: '🗓️ Today', rows };
}

/**
 * A dose of some hours ago may have to be followed by the next. What the same person had since stands beside it: one drug has many
 * names.
 */
function doses(now: Date): Section {
  const latest = latestDoses();
  const hoursSince = ({ ts = '' }: Moment): number => (now.getTime() - Date.parse(ts)) / HOUR;
  const since = ({ kidId: person }: Moment): string[] =>
    latest
      .filter((dose) => dose.kidId === person && hoursSince(dose) <= 6)
      .map(({ med, ts = '' }) => ` · ${med?.name?.trim()} ${fmtWhen(ts, now)}`);
  // The last one alone counts: an earlier one beside it would have the next given too soon.
  const rows = latest
    .filter((dose) => hoursSince(dose) > 6 && hoursSince(dose) < 24)
    .map(
      (dose) =>
        html`<li>
          <span
            >${nameOf(dose.kidId) || 'family'}: ${dose.med?.name} — last
            ${fmtWhen(dose.ts!, now)}${since(dose).join('')}</span
          >
        </li>`,
    );
  return { title: '⏰ Reminders', rows };
}

function newsletter(now: Date): Section {
  const { newsletterCadence = 'monthly', lastNewsletterAt = 0 } = state.config;
  const passed = Math.floor((now.getTime() - lastNewsletterAt) / (24 * HOUR));
  const left = (CADENCE_DAYS[newsletterCadence] ?? 30) - passed;
  const isNear = newsletterCadence !== 'off' && left >= 0 && left <= ANNOUNCED_DAYS;
  if (!isNear) return { title: '', rows: [] };
  const ready = state.events.filter(isNewsletterReady).length;
  return {
    title: '📬 Upcoming',
    rows: [
      html`<li>
        <span>Newsletter due in ${counted(left, 'day')} · ${counted(ready, 'moment')} ready</span>
        <button class="button small" data-do="switchView" data-view="newsletter">View</button>
      </li>`,
    ],
  };
}

function frame(): Html {
  return html`<header class="head">
      <div>
        <h1>Today</h1>
        <p>what's happening right now</p>
      </div>
    </header>
    <div id="onboardChecklist"></div>
    <section>
      <h2>
        Your folders
        <button class="link" data-do="switchView" data-view="timeline">See all</button>
      </h2>
      <div id="folderStrip"></div>
    </section>
    <div id="todayGrid"></div>`;
}
