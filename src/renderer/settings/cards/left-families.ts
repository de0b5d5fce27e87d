// Shows on a computer that went from one family to another.

import { findLeftFamilies, leftFamilies, wayBack } from '../../core/family/left-families';
import { html } from '../../core/markup';
import { refresh } from '../../core/views';
import { entry, type Card } from '../card';

export const otherFamilies: Card = {
  draw: () =>
    leftFamilies.length
      ? entry(
          '🏡',
          'Also on this computer',
          html`<p>
              This computer was with another family before. All of it is kept here, nobody else gets any of
              it, and backups hold it too. What its phones send meanwhile is kept for a month only.
            </p>
            <div class="row">${leftFamilies.map(wayBack)}</div>`,
        )
      : null,
  async fill() {
    if (await findLeftFamilies()) refresh('settings');
  },
};
