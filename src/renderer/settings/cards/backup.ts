import { fmtWhen } from '../../core/dates';
import { html } from '../../core/markup';
import { state } from '../../core/state';
import { entry, line, type Card } from '../card';

export const backup: Card = {
  draw() {
    const { lastBackupAt } = state.config;
    return entry(
      '💾',
      'Back up my data',
      line(
        html`One click copies the whole archive — every photo, video, folder, calendar and list — to an
          external drive, readable on any computer.
          <small>${lastBackupAt ? `Last backed up ${fmtWhen(lastBackupAt)}` : 'Never backed up yet'}</small>`,
        html`<button class="button small" data-do="openBackupSection">Back up now ›</button>`,
      ),
    );
  },
};
