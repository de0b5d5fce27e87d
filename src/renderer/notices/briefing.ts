// The morning briefing: what today holds, typed out when the app opens, and one thing to try after it.

import { getTodayStr } from '../../shared/days';
import { _calDoneOn, expandCalEvents, type Occurrence } from '../calendar/occurrences';
import { childOf } from '../calendar/owners';
import { $ } from '../core/basics';
import { writeDate } from '../core/dates';
import { html } from '../core/markup';
import { state } from '../core/state';
import { DAY_BEGINS } from '../inbox/entries';
import { CADENCE_DAYS } from '../moments/readiness';
import { showFeatureNudge } from './feature-suggestion';
import { _dismissedNudges, showMessage, type Shown } from './nudge-bar';
import { awaitMessage } from './room';
import { keepsArchive } from '../sharing/stays-here';

const SETTLES = 2000;
const A_CHARACTER = 20;
const HOLDS = 10_000;
const BEFORE_SUGGESTION = 1000;
const MOST_ENTRIES = 3;
const DAY = 86_400_000;

/** Done once the briefing has had its time, whatever took its place on the bar meanwhile. */
export async function showWakeUpNudge(): Promise<void> {
  awaitMessage(() => true);
  await wait(SETTLES);
  if (!$('nudge')) return;
  const text = briefing(new Date());
  const shown = showMessage({ text: html`` });
  const { view } = state;
  // Who has closed the bar here wants no more of it.
  const isHere = (): boolean => state.view === view && !_dismissedNudges.has(view);
  awaitMessage(isHere);
  await typeOut(text, shown);
  await wait(HOLDS);
  shown.hide();
  // Who has turned to another view isn't interrupted there.
  setTimeout(() => (isHere() ? showFeatureNudge() : awaitMessage(() => false)), BEFORE_SUGGESTION);
}

/** "Good Mon! Ava is at school today · Dentist at 15:15" */
export function briefing(now: Date): string {
  const today = getTodayStr(now);
  const entries = expandCalEvents(
    new Date(`${today}T00:00:00.000`),
    new Date(`${today}T23:59:59.999`),
  ).filter((entry) => entry.date === today && !_calDoneOn(entry));
  const pupils = state.family.filter(({ id }) => entries.some((entry) => schoolChild(entry) === id));
  // A school event that is no child's, such as a parents' evening, is an entry like any other.
  const others = entries.filter((entry) => !pupils.some(({ id }) => id === schoolChild(entry)));
  const atSchool = pupils.filter(({ id }) => !others.some((entry) => isInstead(entry, id)));
  // Two children at one training are one line.
  const said = new Set(others.map(({ title = '', time }) => (time ? `${title} at ${time}` : title)));
  const lines = [...said].slice(0, MOST_ENTRIES);
  if (atSchool.length) {
    const names = atSchool.map(({ name }) => name).join(' and ');
    lines.unshift(`${names} ${atSchool.length === 1 ? 'is' : 'are'} at school today`);
  }
  if (isNewsletterLate(now)) lines.push('📧 Newsletter is due — capture some moments?');
  return `Good ${writeDate(now, { weekday: 'short' })}! ${lines.join(' · ') || 'Quiet day ahead.'}`;
}

/**
 * The child who is at school by this entry. One of a single day says more than that, and out of an e-mail the school may be
 * closed: it is told by its name.
 */
function schoolChild({ type = '', who, kidId, recurring, title = '' }: Occurrence): string | null {
  // The event form suggests "School" and takes what is typed.
  if (!/^school$/i.test(type) || !(recurring || /^\s*school\s*$/i.test(title))) return null;
  return (who ? /^kid:(.+)/.exec(who)?.[1] : kidId) ?? null;
}

/** A weekly school day goes on through holidays, snow days and whatever else the school has for the whole of one day. */
function isInstead(entry: Occurrence, childId: string): boolean {
  const { type = '', time, recurring } = entry;
  // Christmas returns each year, and half term may be a series of its days.
  const isOff = /^holiday$/i.test(type) || (!recurring && /^school$/i.test(type));
  return isOff && (!time || time === DAY_BEGINS) && [null, childId].includes(childOf(entry));
}

function isNewsletterLate(now: Date): boolean {
  const { lastNewsletterAt, newsletterCadence = 'monthly' } = state.config;
  if (keepsArchive() || !lastNewsletterAt || newsletterCadence === 'off') return false;
  return Math.floor((now.getTime() - lastNewsletterAt) / DAY) >= (CADENCE_DAYS[newsletterCadence] ?? 30);
}

async function typeOut(text: string, shown: Shown): Promise<void> {
  // Where motion isn't wanted the line stands there at once, for as long as the typing would have taken.
  const still = matchMedia('(prefers-reduced-motion: reduce)').matches;
  for (let at = 1; at <= text.length; at++) {
    await wait(A_CHARACTER);
    if (still && at > 1) continue;
    const typed = still || at === text.length ? text.length : isWithinSign(text, at) ? at - 1 : at;
    // The rest takes its room from the start, so that the view below stands still.
    shown.write(
      html`${text.slice(0, typed)}<span class="unsaid">${text.slice(typed)}</span>`,
      typed < text.length,
    );
  }
}

/** Between the two halves of an emoji. */
function isWithinSign(text: string, at: number): boolean {
  return /[\uDC00-\uDFFF]/.test(text.charAt(at));
}

function wait(milliseconds: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds));
}
