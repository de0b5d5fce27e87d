// The finished page, as its receivers will see it.

import { openDialog, type Dialog } from '../core/forms/dialogs';
import { html } from '../core/markup';
import { _nlItems, nlSyncHtml } from './draft';

/** Here its links lead nowhere. */
const STILL = '<style>a { pointer-events: none }</style></head>';

let preview: Dialog | null = null;

export function previewNewsletter(): void {
  if (!_nlItems) return;
  closeNLPreview();
  preview = openDialog(
    html`<header class="titled">
        <h2>👁 Preview — how recipients will see it</h2>
        <button class="button" data-do="saveNLDraft">💾 Save</button>
        <button class="button gold" data-do="publishNow">📤 Publish</button>
        <button class="button" data-do="publishLater">⏳ Publish later</button>
        <button class="sign" data-do="closeDialog" aria-label="Close">×</button>
      </header>
      <iframe title="The newsletter" sandbox="allow-same-origin"></iframe>`,
    { width: 820, className: 'nl-preview', onClose: () => (preview = null) },
  );
  preview.card.querySelector('iframe')!.srcdoc = nlSyncHtml().replace('</head>', STILL);
}

export function closeNLPreview(): void {
  preview?.close();
}
