import { html } from '../../core/markup';
import { entry, line, type Card } from '../card';

export const reclaim: Card = {
  draw: () =>
    entry(
      '📦',
      'Reclaim your data',
      line(
        html`Take your photos back from Snapchat, Google, Facebook & more — plus export and backup. Everything
        stays on this computer.`,
        html`<button class="button small" data-do="switchView" data-view="data">Open ›</button>`,
      ),
    ),
};
