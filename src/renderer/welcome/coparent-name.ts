// Asks a new co-parent for the first name under which the whole family then sees them.

import { toast } from '../core/basics';
import { openDialog } from '../core/forms/dialogs';
import { html } from '../core/markup';
import { emitSyncOp } from '../core/outbox';
import { state } from '../core/state';
import { keepChange } from '../sharing/change';

export function maybeAskCoparentName(): void {
  if (state.config.parentNames?.coparent) return;
  const { card, close } = openDialog(
    html`<h2>One last thing — what's your first name?</h2>
      <p class="quiet">
        It's how you'll appear on moments, the calendar and to-dos — “on it” reads better next to a name.
      </p>
      <input class="field" aria-label="Your first name" placeholder="Your first name" autocomplete="off" />
      <div class="end">
        <button class="button bare" data-do="closeDialog">Later</button>
        <button class="button gold" data-save>Save</button>
      </div>`,
    { width: 420, level: 220 },
  );
  const field = card.querySelector('input')!;
  const save = (): void => {
    const [name] = field.value.trim().split(/\s/);
    if (!name) return toast('Type your first name (or tap Later)');
    close();
    state.config.parentNames = { ...state.config.parentNames, coparent: name };
    void keepChange('config', {
      // Without an `admin` field, so it can't wipe the other parent's name on any device.
      tell: () => emitSyncOp({ kind: 'names-op', coparent: name }),
      say: `Lovely to meet you, ${name} ✓`,
    });
  };
  card.querySelector('[data-save]')?.addEventListener('click', save);
  field.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || event.isComposing) return;
    // What gets the focus when the dialog closes must not be pressed by the same key.
    event.preventDefault();
    save();
  });
  setTimeout(() => field.focus(), 60);
}
