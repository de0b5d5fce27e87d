// Below the suggestions of an e-mail: under which child and in which folder it goes, and the button that files it.

import type { InboxItem, Suggestion } from '../../../shared/document';
import { _senderEmail } from '../../../shared/mail-text';
import { guessFolderIcon } from '../../core/folder-types';
import { html, type Html } from '../../core/markup';
import { state } from '../../core/state';
import { childNamed } from './children';
import { fileLabel, folderWanted } from './filing-choices';

export function filingControls(item: InboxItem, suggestion: Suggestion): Html {
  const { id, from, attachments = [] } = item;
  const { folderReason, relatedTo } = suggestion;
  const sender = _senderEmail(from);
  const child = childNamed(relatedTo)?.name ?? '';
  const files = attachments.length;
  return html`<div class="pickers">
      <label class="labelled"><span>File under</span>${childPicker(child)}</label>
      <label class="labelled"><span>Folder</span>${folderPicker(folderWanted(suggestion))}</label>
    </div>
    <div class="small quiet">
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
      html`<label class="tick">
        <input type="checkbox" id="fileRemember" checked />
        Remember — suggest this folder for future mail from this sender
      </label>`
    }
    <footer>
      <button class="button gold" id="fileBtn" data-do="fileOpenEmail" data-id="${id}">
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
    ${folders.map(({ name, icon }) => option(name, `${icon || '📁'} ${name}`, isWanted(name)))}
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
    <option value="__newfolder__">➕ New folder…</option>
  </select>`;
}

function option(value: string | undefined, label: string | undefined, isChosen: boolean): Html {
  return html`<option value="${value}" ${isChosen && 'selected'}>${label}</option>`;
}
