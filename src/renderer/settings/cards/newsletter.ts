import { chip } from '../../core/forms/fields';
import { html } from '../../core/markup';
import { state } from '../../core/state';
import { refresh } from '../../core/views';
import { CADENCES } from '../../moments/readiness';
import { newsletterRecipientContacts } from '../../people/recipients';
import { keepChange } from '../../sharing/change';
import { entry, line, type Card } from '../card';

export const newsletter: Card = {
  draw() {
    const chosen = state.config.newsletterCadence ?? 'monthly';
    const count = newsletterRecipientContacts().length;
    return entry(
      '📰',
      'Newsletter',
      html`<p>How often Kinhaven offers to send the family a newsletter.</p>
        <div class="chips">
          ${CADENCES.map(({ id, label }) => chip('setNewsletterCadence', id, label, id === chosen))}
        </div>
        ${line(
          html`${count} ${count === 1 ? 'subscriber' : 'subscribers'} will receive it`,
          html`<button class="button small" data-do="openPeople">Manage recipients</button>`,
        )}`,
    );
  },
  actions: { setNewsletterCadence: ({ dataset }) => setNewsletterCadence(dataset['id']) },
};

export async function setNewsletterCadence(id: string | undefined): Promise<void> {
  const cadence = CADENCES.find((each) => each.id === id);
  if (!cadence) return;
  state.config.newsletterCadence = cadence.id;
  await keepChange('config', { draw: () => refresh('settings'), say: 'Newsletter cadence updated' });
}
