import { hasAction } from '../../core/actions';
import { html } from '../../core/markup';
import { entry, line, type Card } from '../card';

export const diagnostics: Card = {
  draw() {
    if (!hasAction('diagSendReport')) return null;
    return entry(
      '🩺',
      'Diagnostics',
      html`<div>
          <p id="diagMeta" data-live>Loading…</p>
          <div id="diagDevices" class="quiet small" data-live></div>
          <p id="diagPxBackfill" class="quiet small" data-live></p>
          <p id="diagOrigBackfill" class="quiet small" data-live></p>
        </div>
        <div class="boxed quiet small">
          <b>🔒 We can't see your content</b>
          <p>
            <b>What a report contains:</b> the app version and this computer's ids, which family devices last
            checked in, and technical error lines.
          </p>
          <p>
            <b>What it never contains:</b> no photos, no names, no notes, no health records — your archive is
            encrypted and we hold no key, so we couldn't read it, let alone send it.
          </p>
        </div>
        ${line(
          html`Something misbehaving? Send us the report — you'll see a preview count before it goes, and it
          needs no mail account on this machine.`,
          html`<button class="button small" id="diagSendBtn" data-do="diagSendReport" data-live>
              Send report to support
            </button>
            <button class="button small" data-do="diagCopy">Copy</button>`,
        )}`,
    );
  },
};
