import { hasAction } from '../../core/actions';
import { html } from '../../core/markup';
import { entry, line, type Card } from '../card';

export const updates: Card = {
  draw: () =>
    entry(
      '🔄',
      'Updates',
      line(
        html`Updates install themselves in the background — but you never have to wait for the schedule.
          <p id="updStatus" role="status" data-live>You're on version ${kinhaven.version}</p>
          <small>
            If a download ever seems stuck, quitting Kinhaven and opening it again is always safe — it picks
            up where it left off.
          </small>`,
        hasAction('checkUpdatesNow') &&
          html`<button class="button small" id="updCheckBtn" data-do="checkUpdatesNow" data-live>
            Check for updates now
          </button>`,
      ),
    ),
};
