import { html } from '../../core/markup';
import { entry, line, type Card } from '../card';

export const help: Card = {
  draw: () =>
    entry(
      '❓',
      'Help, FAQ & privacy',
      line(
        html`Common questions, how your privacy is protected, and how to reach us. You can also just search a
        question in 🔍 Search.`,
        html`<button class="button small" data-do="switchView" data-view="faq">Open ›</button>`,
      ),
    ),
};
