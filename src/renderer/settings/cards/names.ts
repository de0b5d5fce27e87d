import { hasAction } from '../../core/actions';
import { html } from '../../core/markup';
import { entry, type Card } from '../card';

export const names: Card = {
  draw: () =>
    hasAction('saveParentNames')
      ? entry(
          '👤',
          'Names',
          html`<input class="field" id="pnMine" /><input class="field" id="pnTheirs" />
            <input class="field" id="pnFamily" />`,
        )
      : null,
};
