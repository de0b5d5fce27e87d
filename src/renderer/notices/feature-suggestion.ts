// One thing that the family hasn't tried yet, offered after the morning briefing.

import type { Moment } from '../../shared/document';
import { counted } from '../../shared/counts';
import { call } from '../core/hooks';
import { html } from '../core/markup';
import { saveConfig, state } from '../core/state';
import { suggestAgain, switchView } from '../core/views';
import { isCustomFolder } from '../folders/rules';
import { isNewsletterReady } from '../moments/readiness';
import { showMessage } from './nudge-bar';
import { awaitMessage } from './room';
import { keepsArchive } from '../sharing/stays-here';

const SHOWS = 12_000;
/** How long a suggestion that was followed stays away. */
const RESTS = 7 * 86_400_000;
const ENOUGH_MOMENTS = 3;

interface Feature {
  id: string;
  isNew: () => boolean;
  text: () => string;
  label: string;
  run: () => unknown;
}

const features: readonly Feature[] = [
  {
    id: 'letters',
    isNew: () => !hasLetter(() => true),
    text: () => "✉️ Write letters to your kids — they'll treasure these when they're older",
    label: 'Write letter',
    run: () => call('openLetterModal', state.family[0]?.id ?? ''),
  },
  {
    id: 'folders',
    isNew: () => !state.config.folders?.some(isCustomFolder),
    text: () => '🗂️ Create custom folders for milestones, achievements, or concerns',
    label: 'Create folder',
    run: () => call('openFolderManager'),
  },
  {
    id: 'calendar',
    isNew: () => !state.calendar.events.length,
    text: () => '📅 Track soccer, birthdays, school events — never miss a date',
    label: 'Add event',
    run: () => call('openCalEventModal', { eventId: '' }),
  },
  {
    id: 'newsletter',
    isNew: () => !keepsArchive() && hasEnoughReady() && !hasLetter(isNewsletterReply),
    text: () =>
      `📰 You have ${counted(readyMoments(), 'moment')} ready — share a newsletter with grandparents`,
    label: 'Lay out',
    run: layOutNewsletter,
  },
];

export function showFeatureNudge(now = Date.now(), random = Math.random): void {
  const used = state.config.dismissedNudges ?? {};
  const offered = features.filter(({ id, isNew }) => isNew() && !(now - Date.parse(used[id] ?? '') < RESTS));
  const feature = offered[Math.floor(random() * offered.length)];
  // The last of those that come when the app opens.
  awaitMessage(() => false);
  // What the view itself suggests takes the room that was kept for it.
  if (!feature) return suggestAgain(state.view);
  const shown = showMessage({
    text: html`${feature.text()}`,
    button: {
      label: feature.label,
      async run() {
        void feature.run();
        (state.config.dismissedNudges ??= {})[feature.id] = new Date().toISOString();
        await saveConfig();
      },
    },
  });
  setTimeout(() => shown.hide() && suggestAgain(state.view), SHOWS);
}

/** Opens the newsletter's view and lays out the month that it offers first. */
export function layOutNewsletter(): void {
  switchView('newsletter');
  void call('buildNewsletter');
}

function readyMoments(): number {
  return state.events.filter(isNewsletterReady).length;
}

/** Counts no further: a family may have a hundred thousand. */
function hasEnoughReady(): boolean {
  let left = ENOUGH_MOMENTS;
  return state.events.some((moment) => isNewsletterReady(moment) && --left <= 0);
}

/** Letters are moments, or items of letters and cards. */
function hasLetter(isOne: (letter: Pick<Moment, 'type' | 'subject'>) => boolean): boolean {
  const isLetter = ({ type }: Moment) => type === 'letter' || type === 'newsletter-reply';
  return (
    Object.values(state.lettersCards.items).some(({ subject = '' }) => isOne({ subject })) ||
    state.events.some((moment) => isLetter(moment) && isOne(moment))
  );
}

function isNewsletterReply({ type, subject }: Pick<Moment, 'type' | 'subject'>): boolean {
  return type === 'newsletter-reply' || /^RE: .*Newsletter$/.test(subject ?? '');
}
