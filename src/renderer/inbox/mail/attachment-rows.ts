// The files of an e-mail as rows below its words, each with what can be done with it.

import type { InboxItem } from '../../../shared/document';
import { $ } from '../../core/basics';
import { html, render, type Html } from '../../core/markup';
import { mediaUrl } from '../../core/media-url';
import { fetchAttachmentBytes } from '../attachment-bytes';
import { attachedTo, formatSize, isDocument, isPicture, relayIdOf, type Attached } from './attachment';
import { canShow } from './image-lightbox';

export function drawAttachments(place: HTMLElement, item: InboxItem): void {
  forgetPreviews();
  const all = attachedTo(item);
  place.hidden = !all.length;
  render(
    place,
    html`<h3>📎 Attachments:</h3>
      ${all.map(rowOf)}`,
  );
}

function rowOf(each: Attached): Html {
  const { key, name, type, size } = each;
  const isShown = isPicture(each);
  const deed = (action: string, label: string, hint = ''): Html =>
    html`<button
      class="button small"
      data-do="${action}"
      data-key="${key}"
      aria-label="${label}: ${name}"
      ${hint && html`title="${hint}"`}
    >
      ${label}
    </button>`;
  return html`<article class="mail-file">
    ${isShown ? previewOf(each) : html`<span class="sign-of" aria-hidden="true">📄</span>`}
    <div>
      <p><b>${isShown && '🖼️ '}${name}</b></p>
      <p class="small quiet">${type || 'file'}${size > 0 && ` • ${formatSize(size)}`}</p>
    </div>
    <div class="row" id="att-actions-${key}">
      ${isDocument(each) && deed('summarizeAttachment', '📄 Read')} ${deed('viewEmailAttachment', '👁 View')}
      ${isShown && deed('addAttachmentToTimeline', '＋ Add to timeline')}
      ${deed('quickSaveAttachment', '📁 File in folder', 'File it into a folder instead')}
    </div>
    ${isDocument(each) && html`<div class="read" id="att-summary-${key}" role="status" hidden></div>`}
  </article>`;
}

function previewOf({ key, path }: Attached): Html {
  return path
    ? html`<img class="preview" src="${mediaUrl(path)}" alt="" />`
    : html`<div class="preview" id="att-preview-${key}"></div>`;
}

/** The pictures' addresses hold their bytes until they are given back. */
const previews = new Set<string>();

export function forgetPreviews(): void {
  for (const address of previews) URL.revokeObjectURL(address);
  previews.clear();
}

export async function loadPreviews(item: InboxItem): Promise<void> {
  const waiting = attachedTo(item).filter((each) => isPicture(each) && !each.path);
  await Promise.all(waiting.map((each) => loadAttachmentPreview(relayIdOf(item), each)));
}

/** A picture that can't be had leaves its place empty: the buttons say why. */
export async function loadAttachmentPreview(relayId: string, { key, name, type }: Attached): Promise<void> {
  const place = $(`att-preview-${key}`);
  const bytes = place && (await fetchAttachmentBytes(relayId, key).catch(() => null));
  // Another e-mail may be open by now.
  if (!bytes || !place.isConnected) return;
  const address = URL.createObjectURL(new Blob([bytes], { type }));
  previews.add(address);
  if (!(await canShow(address))) return;
  render(
    place,
    html`<button data-do="enlargePreview" aria-label="Enlarge: ${name}">
      <img src="${address}" alt="" />
    </button>`,
  );
}
