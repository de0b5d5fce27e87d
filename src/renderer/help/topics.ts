// The app's own help, cut into one card a section.

import { APP_HELP } from './texts/app-help';

export interface HelpCard {
  /** The section's heading, in capitals. */
  topic: string;
  /** One thing a line. */
  body: string;
  /** The view that the card is about. */
  view: string | null;
}

const VIEWS = [
  'search',
  'timeline',
  'health',
  'today',
  'calendar',
  'gallery',
  'lists',
  'letters',
  'inbox',
  'newsletter',
  'family',
  'settings',
];

const HEADING = /^[A-Z0-9][A-Z0-9 &(),/'.-]+$/;

let _helpCardsCache: readonly HelpCard[] | undefined;

export function _helpCards(): readonly HelpCard[] {
  return (_helpCardsCache ??= cardsOf(APP_HELP));
}

/** Blank lines part the sections. What has no heading in capitals only introduces the others. */
export function cardsOf(text: string): HelpCard[] {
  return text.split(/\n\s*\n/).flatMap((block) => {
    const [first = '', ...rest] = block
      .split('\n')
      .map((line) => line.trimEnd())
      .filter(Boolean);
    const topic = first.trim();
    if (!rest.length || !HEADING.test(topic)) return [];
    return [{ topic, body: rest.join('\n'), view: _helpView(topic) }];
  });
}

export function _helpView(heading: string): string | null {
  return VIEWS.find((view) => heading.toLowerCase().startsWith(view)) ?? null;
}

export function _helpTitle(heading: string): string {
  return heading.slice(0, 1).toUpperCase() + heading.slice(1).toLowerCase();
}

/** The lines of a card without their bullets. */
export function linesOf({ body }: HelpCard): string[] {
  return body.split('\n').map((line) => line.replace(/^- /, ''));
}
