import { toast } from '../../core/basics';
import { html } from '../../core/markup';
import { byHand } from '../../sharing/door';
import { entry, line, type Card } from '../card';

export const terms: Card = {
  draw: () =>
    entry(
      '📄',
      'Terms & privacy policy',
      line(
        html`The full agreement, and exactly what is and isn't encrypted.`,
        html`<button class="button small" data-do="openPolicy" data-page="termsOfUse">Terms of Use</button>
          <button class="button small" data-do="openPolicy" data-page="privacyPolicy">
            Privacy policy
          </button>`,
      ),
    ),
  actions: {
    openPolicy: ({ dataset }) =>
      openPolicy(dataset['page'] === 'termsOfUse' ? 'termsOfUse' : 'privacyPolicy'),
  },
};

async function openPolicy(page: 'termsOfUse' | 'privacyPolicy'): Promise<void> {
  const address = kinhavenSettings[page];
  await kinhaven.system
    .openUrl(byHand(address))
    .catch(() => toast(`This computer opened no browser. The page is at ${address}`));
}
