import { hasAction } from '../../core/actions';
import { html } from '../../core/markup';
import { entry, type Card } from '../card';

export const accountEmail: Card = {
  draw: () =>
    hasAction('editAccountEmail')
      ? entry('✉️', 'Account email', html`<div id="acctEmailBox" role="status" data-live></div>`)
      : null,
};
