// The finished page, as its receivers will see it.

import { openDialog, type Dialog } from '../core/dialogs';
import { html } from '../core/markup';
import { _nlItems, _nlMeta } from './draft';
import { addressOf } from './draft-view';
import { renderNewsletterHTML } from './page';

/** Here its links lead nowhere. */
const STILL = '<style>a { pointer-events: none }</style></head>';

let preview: Dialog | null = null;

export function previewNewsletter(): void {
  if (!_nlItems || !_nlMeta) return;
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
  // Photos by their addresses: written into the page, forty of them would take it many seconds.
  const items = _nlItems.map((item) => ({ ...item, imgs: item.imgs.map((_, i) => addressOf(item, i)) }));
  const page = renderNewsletterHTML({ ..._nlMeta, items });
  preview.card.querySelector('iframe')!.srcdoc = page.replace('</head>', STILL);
}

export function closeNLPreview(): void {
  preview?.close();
}
