// Below the suggestions of an open e-mail: under which child and in which folder it goes, and the button that files it.

import type { InboxItem, Suggestion } from '../../../shared/document';
import { $ } from '../../core/basics';
import { guessFolderIcon } from '../../core/records/folder-types';
import { html, render, type Html } from '../../core/markup';
import { openMiniForm } from '../../core/forms/small-forms';
import { state } from '../../core/state';
import { folderById } from '../../sharing/folders';
import { busy } from './busy';
import { childNamed, isForAll } from '../children';
import { writerEmail } from '../item';
import { _currentEmailId } from './opened';

const NEW_FOLDER = '__newfolder__';

export interface Choices {
  child?: string;
  folder?: string;
  /** The sender's next mail belongs there too. */
  remember?: boolean;
  /** The parent has chosen those that are on the calendar. */
  withoutDates?: boolean;
}

export function filingControls(item: InboxItem, suggestion: Suggestion): Html {
  const { id, attachments = [] } = item;
  const { folderReason, relatedTo } = suggestion;
  const sender = writerEmail(item);
  const child = childNamed(relatedTo)?.name ?? '';
  const files = attachments.length;
  return html`<div class="pickers" data-key="pickers" data-live>
      <label class="labelled"><span>File under</span>${childPicker(child)}</label>
      <label class="labelled"><span>Folder</span>${folderPicker(folderWanted(suggestion))}</label>
    </div>
    <div class="small quiet" data-key="reason">
      ${
        folderReason &&
        html`<p>
          ✓ Suggested because ${folderReason}.
          <button class="link" data-do="forgetSenderRule" data-email="${sender}">forget this</button>
        </p>`
      }
      <p>
        ${files > 0 && `${files} ${files === 1 ? 'file' : 'files'} · `}change the child or folder above if I
        got it wrong.
      </p>
    </div>
    ${
      sender &&
      html`<label class="tick" data-key="remember">
        <input type="checkbox" id="fileRemember" checked />
        Remember — suggest this folder for future mail from this sender
      </label>`
    }
    <footer>
      <button class="button gold" id="fileBtn" data-do="fileOpenEmail" data-id="${id}" data-live>
        ${fileLabel(child)}
      </button>
      <p>
        Saves attachments to your archive, files the note, adds dates to the calendar — nothing leaves your
        family.
      </p>
    </footer>`;
}

function childPicker(chosen: string): Html {
  return html`<select class="field" id="fileChildSelect" data-on-change="updateFileBtn">
    <option value="family">👪 Everyone / family</option>
    ${state.family.map(({ name }) => option(name, name, name === chosen))}
  </select>`;
}

function folderPicker(wanted: string): Html {
  const isWanted = (name = ''): boolean => name.toLowerCase() === wanted.toLowerCase();
  const { folders = [] } = state.config;
  const { lists } = state.lists.recipes;
  const isNew = !wanted.startsWith('rcp:') && !folders.some(({ name }) => isWanted(name));
  return html`<select class="field" id="fileFolderSelect" data-on-change="fileFolderChanged">
    ${isNew && option(wanted, `${guessFolderIcon(wanted)} ${wanted} (new)`, true)}
    ${folders.map(({ id, name, icon }) => option(name, `${icon || '📁'} ${name}`, isWanted(name), id))}
    ${
      lists.length > 0 &&
      html`<optgroup label="🍳 Recipe folders">
        ${lists.map((list) =>
          option(`rcp:${list.id}`, `${list.icon || '🍳'} ${list.name}`, wanted === `rcp:${list.id}`),
        )}
        <option value="rcp:__new">🍳 ➕ New recipe folder…</option>
      </optgroup>`
    }
    <option disabled data-separator>──────────</option>
    <option value="${NEW_FOLDER}">➕ New folder…</option>
  </select>`;
}

function option(value: string | undefined, label: string | undefined, isChosen: boolean, id = ''): Html {
  return html`<option value="${value}" ${id && html`data-id="${id}"`} ${isChosen && 'selected'}>
    ${label}
  </option>`;
}

/** None while another e-mail is open, or no suggestion was asked for. */
export function choicesFor(id: string): Choices {
  if (_currentEmailId !== id) return {};
  const picker = $<HTMLSelectElement>('fileFolderSelect');
  // Another device may have renamed it since the picker was drawn.
  const held = folderById(picker?.selectedOptions[0]?.dataset['id']);
  return {
    child: $<HTMLSelectElement>('fileChildSelect')?.value,
    folder: held?.name ?? picker?.value,
    remember: $<HTMLInputElement>('fileRemember')?.checked,
  };
}

/** The name of a folder, or `rcp:` and the id of a folder for recipes. */
export function folderWanted(by: string | Suggestion | null | undefined, otherwise = 'Inbox notes'): string {
  const wanted = typeof by === 'string' ? by : nameOf(by);
  const isAsItStands = wanted.startsWith('rcp:') || state.config.folders?.some(({ name }) => name === wanted);
  // A folder "School/Term 3" is called "Term 3".
  return (isAsItStands ? wanted : wanted.split('/').at(-1)!.trim()) || otherwise;
}

/** The folder that was suggested may have got another name since. */
function nameOf(suggestion: Suggestion | null | undefined): string {
  const { folder, folderId, category } = suggestion ?? {};
  return folderById(folderId)?.name || folder || category || '';
}

/** Shows in place of the suggestions that the e-mail is being filed. Answers what puts them back, choices included. */
export function showFiling(id: string): () => void {
  const panel = _currentEmailId === id ? $('emailSuggestions') : null;
  const held = [...(panel?.childNodes ?? [])];
  render(panel, busy('Filing in your archive…'));
  return () => {
    if (_currentEmailId === id) panel?.replaceChildren(...held);
  };
}

/** "New folder…" in the picker asks for its name. The folder is made once the e-mail is filed. */
export function fileFolderChanged(): void {
  const picker = $<HTMLSelectElement>('fileFolderSelect');
  if (picker?.value !== NEW_FOLDER) return;
  picker.selectedIndex = 0;
  openMiniForm({
    title: 'Name the new folder',
    rows: [{ key: 'name', label: 'Folder name', placeholder: "Sports, Medical, Grandma's house…" }] as const,
    okLabel: 'Create',
    onSave({ name }) {
      if (name) choose(picker, name);
      updateFileBtn();
    },
  });
}

function choose(picker: HTMLSelectElement, name: string): void {
  const isCalled = ({ value }: HTMLOptionElement): boolean => value.toLowerCase() === name.toLowerCase();
  const held = [...picker.options].find((option) => option.value !== NEW_FOLDER && isCalled(option));
  const option = held ?? new Option(`📁 ${name} (new)`, name);
  if (!held) picker.insertBefore(option, picker.querySelector('[data-separator]'));
  option.selected = true;
}

export function updateFileBtn(): void {
  const picker = $<HTMLSelectElement>('fileChildSelect');
  const button = $('fileBtn');
  if (picker && button) render(button, html`${fileLabel(picker.value)}`);
}

function fileLabel(child: string): string {
  return `📥 File under ${isForAll(child) ? 'everyone' : child}`;
}
