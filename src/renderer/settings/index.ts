// What the settings bring to the page.

import { actions } from '../core/actions';
import { view } from '../core/views';
import { cards, renderDesktopSettings } from './view';

export { watchUpdates } from './cards/updates';
export { watchNewCode } from './co-parent-access';

export function settings(): void {
  view('settings', renderDesktopSettings);
  for (const card of cards) if (card.actions) actions(card.actions);
}
