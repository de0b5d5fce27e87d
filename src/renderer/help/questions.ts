// The questions that families ask, as this computer shows them.

import type { Html } from '../core/markup';
import { APP_FAQ, type FaqRow } from './texts/faq';

export { APP_FAQ };

/** The answer for a family that runs this app beside its phones, where there is one of its own. */
export function _faqA({ a, aPaired }: FaqRow): Html {
  return aPaired ?? a;
}

export function _faqShow({ mode }: FaqRow): boolean {
  return !mode || mode === 'paired';
}

export function _faqFor(): readonly FaqRow[] {
  return APP_FAQ.filter(_faqShow);
}

/** A text of our own without its markup. */
export function wordsOf({ markup }: Html): string {
  return markup
    .replace(/<br \/>/g, ' ')
    .replace(/<[^>]+>/g, '')
    .replaceAll('&amp;', '&')
    .replace(/\s+/g, ' ')
    .trim();
}
