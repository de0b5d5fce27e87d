import { html } from '../../core/markup';
import { entry, line, type Card } from '../card';

export const phone: Card = {
  draw: () =>
    entry(
      '📱',
      'Phone & sync',
      line(
        html`Add Kinhaven to a phone — install the app, then scan a code to pair.`,
        html`<button class="button small" data-do="openPhone">Use mobile app</button>`,
      ),
    ),
};
