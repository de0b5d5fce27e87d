// What a parent does with one file of the open e-mail.

import type { InboxItem, Moment } from '../../../shared/document';
import { _senderEmail } from '../../../shared/mail-text';
import { $, toast } from '../../core/basics';
import { call } from '../../core/hooks';
import { html, render, type Html } from '../../core/markup';
import { createCustomFolder } from '../../folders/actions';
import { saidOf } from '../../moments/store';
import { peopleWithEmail } from '../../people/contacts';
import { NOT_SAVED } from '../../sharing/change';
import { fetchAttachmentBytes } from '../attachment-bytes';
import { archive, bytesOf, isPicture, relayIdOf, type Attached } from './attachment';
import { busy } from './busy';
import { childMeant } from '../children';
import { subjectOf } from '../item';
import { folderWanted } from './filing-controls';
import { categoryOf, putInto } from './into-folder';
import { canShow, openImageLightbox } from './image-lightbox';

const SHOWN_TEXT = 900;
/** A scan has a stray word at most. */
const FEWEST_LETTERS = 20;
const OTHERWISE = 'Email attachments';

export async function viewEmailAttachment(item: InboxItem, each: Attached): Promise<void> {
  toast('Opening…');
  const { key, name, type, path } = each;
  try {
    if (path) return refused(await kinhaven.photos.openAttachmentPath(path));
    const bytes = await fetchAttachmentBytes(relayIdOf(item), key);
    const address = isPicture(each) ? URL.createObjectURL(new Blob([bytes], { type })) : '';
    const forget = (): void => URL.revokeObjectURL(address);
    if (address && (await canShow(address))) return void openImageLightbox(address, forget);
    // Also a picture as phones take them, which this window can't draw.
    forget();
    refused(await kinhaven.photos.openAttachmentTemp(bytes, name));
  } catch (error) {
    toast(`View failed: ${(error as Error).message}`);
  }
}

function refused(answer: { ok: boolean; error?: string }): void {
  if (!answer.ok) toast(`Could not open: ${answer.error || 'unknown'}`);
}

/** Shows the words of a document below its row. */
export async function summarizeAttachment(item: InboxItem, each: Attached): Promise<void> {
  const place = $(`att-summary-${each.key}`);
  if (!place) return;
  place.hidden = false;
  render(place, busy('Reading the document…'));
  try {
    render(place, wordsOf(await textOf(item, each)));
  } catch (error) {
    render(place, html`⚠️ Could not read this document: ${(error as Error).message}`);
  }
}

async function textOf(item: InboxItem, { key, name, type: mimeType, path }: Attached): Promise<string> {
  const source = path ? { path } : { buffer: await fetchAttachmentBytes(relayIdOf(item), key) };
  const answer = await kinhaven.photos.extractDocText({ ...source, name, mimeType });
  if (!answer.ok) throw new Error(answer.error || 'could not read the document');
  return answer.text.trim();
}

function wordsOf(text: string): Html {
  if (text.length < FEWEST_LETTERS)
    return html`📄 This document has no readable text — it looks like a scan or image. Open it with 👁 View
    instead.`;
  const start = text.slice(0, SHOWN_TEXT).trim();
  return html`<b>📄 Document text</b>
    <p>${start}${text.length > SHOWN_TEXT && '…'}</p>`;
}

export async function addAttachmentToTimeline(item: InboxItem, each: Attached): Promise<void> {
  const { fromName, from } = item;
  await instead(each, 'Adding…', 'Could not add', async () => {
    const photo = await archive(each, await bytesOf(relayIdOf(item), each));
    const [contact] = peopleWithEmail(_senderEmail(from));
    const moment = await putInto(null, {
      ...momentOf(item, each),
      kidId: childMeant(item)?.id ?? null,
      text: subjectOf(item) || `From ${contact?.name || fromName || from || 'email'}`,
      photo,
    });
    toast(saidOf(moment, '✓ Added to your timeline'));
    return html`✓ On the timeline`;
  });
}

/** Files it where the suggestion would have the e-mail. */
export async function quickSaveAttachment(item: InboxItem, each: Attached): Promise<void> {
  const { suggestion } = item;
  const isRecipe = suggestion?.folder?.startsWith('rcp:');
  await instead(each, 'Saving…', 'Save failed', async () => {
    // First of all: a file that can't be had leaves no empty folder behind.
    const bytes = await bytesOf(relayIdOf(item), each);
    const folder = await createCustomFolder(folderWanted(isRecipe ? '' : suggestion, OTHERWISE));
    if (!folder) throw new Error(NOT_SAVED);
    const photo = await archive(each, bytes, categoryOf(folder.id));
    const moment = await putInto(folder.id, {
      ...momentOf(item, each),
      kidId: childMeant(item)?.id ?? null,
      text: `${subjectOf(item) || 'From email'} (${each.name})`,
      photo,
    });
    call('renderFolderStrip');
    const place = `${folder.icon || '📁'} ${folder.name}`;
    const said = saidOf(moment, `✓ Saved to ${place} in Kinhaven`);
    toast(said, { sync: said !== NOT_SAVED });
    return html`✓ Saved to ${place}
      <button
        class="button small"
        data-do="openMailFolder"
        data-folder="${folder.id}"
        data-moment="${moment.id}"
      >
        Open folder
      </button>`;
  });
}

function momentOf({ date, fromName, from }: InboxItem, each: Attached): Partial<Moment> {
  return {
    type: isPicture(each) ? 'photo' : 'document',
    ts: date || new Date().toISOString(),
    scope: 'shared',
    from: fromName || from,
  };
}

/** While it runs and once it is done, words stand in place of the file's buttons; after a failure they are back. */
async function instead(
  { key }: Attached,
  doing: string,
  problem: string,
  run: () => Promise<Html>,
): Promise<void> {
  const place = $(`att-actions-${key}`);
  const buttons = [...(place?.childNodes ?? [])];
  render(place, busy(doing));
  try {
    render(place, html`<span class="good" role="status">${await run()}</span>`);
  } catch (error) {
    render(place, html`<span class="bad">${problem}</span>`);
    place?.prepend(...buttons);
    toast(`${problem}: ${(error as Error).message}`);
  }
}
