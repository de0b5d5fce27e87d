// What the app's help brings to the page.

import { actions } from '../core/actions';
import { provide } from '../core/hooks';
import { switchView, view } from '../core/views';
import { closeFeatureDeckDesktop, openFeatureDeckDesktop } from './deck';
import { closeHelpCard, openFaqCard, openHelpCard } from './overlay';
import { emailSupport } from './support';
import { renderFaq } from './view';

declare module '../core/hooks' {
  interface Hooks {
    /** Shows a card of the app's help over the page, by its place among them. */
    openHelpCard(at: number): void;
    /** Shows the answer to one of the questions, by its place in their table. */
    openFaqCard(at: number): void;
  }
}

export function help(): void {
  view('faq', renderFaq);
  provide({ openHelpCard, openFaqCard });
  actions({
    closeHelpCard,
    openFromHelp: ({ dataset }) => {
      closeHelpCard();
      switchView(dataset['view'] ?? '');
    },
    emailSupport,
    openFeatureDeckDesktop,
    closeFeatureDeckDesktop,
  });
}
