// Whether a moment can go into the family's next newsletter, and whether that newsletter is due.

import type { Config, Moment } from '../../shared/document';
import * as shared from '../../shared/moment-words';
import { state } from '../core/state';
import { mayLeave } from '../sharing/push-set';

export { hasWords } from '../../shared/moment-words';

type Cadence = NonNullable<Config['newsletterCadence']>;

/** In the order in which the settings show them. */
export const CADENCES: readonly { id: Cadence; label: string }[] = [
  { id: 'monthly', label: 'Monthly' },
  { id: 'fortnightly', label: 'Fortnightly' },
  { id: 'weekly', label: 'Weekly' },
  { id: 'off', label: 'Not yet' },
];

export const CADENCE_DAYS: { readonly [cadence: string]: number } = {
  weekly: 7,
  fortnightly: 14,
  monthly: 30,
};

const DAY = 86_400_000;

export function isNewsletterReady(moment: Moment): boolean {
  return shared.isNewsletterReady(moment) && mayLeave(moment, 'relatives');
}

export function newsletterDue(now = Date.now()): boolean {
  const { newsletterCadence = 'monthly', lastNewsletterAt = 0 } = state.config;
  if (newsletterCadence === 'off' || !state.events.some(isNewsletterReady)) return false;
  return now - lastNewsletterAt >= (CADENCE_DAYS[newsletterCadence] ?? 30) * DAY;
}

export function cadenceLabel(): string {
  const chosen = CADENCES.find(({ id }) => id === state.config.newsletterCadence) ?? CADENCES[0]!;
  return chosen.label.toLowerCase();
}
