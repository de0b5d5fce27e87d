// Where a parent wants the open e-mail filed: the pickers below its suggestions.

import type { Suggestion } from '../../../shared/document';
import { $ } from '../../core/basics';
import { openMiniForm } from '../../core/dialogs';
import { html, render } from '../../core/markup';
import { state } from '../../core/state';
import { busy } from './busy';
import { isForAll } from './children';
import { _currentEmailId } from './opened';

const NEW_FOLDER = '__newfolder__';

export interface Choices {
  child?: string;
  folder?: string;
  /** The sender's next mail belongs there too. */
  remember: boolean;
}

/** None while another e-mail is open, or no suggestion was asked for. */
export function choicesFor(id: string): Choices {
  if (_currentEmailId !== id) return { remember: true };
  return {
    child: $<HTMLSelectElement>('fileChildSelect')?.value,
    folder: $<HTMLSelectElement>('fileFolderSelect')?.value,
    remember: $<HTMLInputElement>('fileRemember')?.checked ?? true,
  };
}

/** The name of a folder, or `rcp:` and the id of a folder for recipes. */
export function folderWanted(by: string | Suggestion | null | undefined, otherwise = 'Inbox notes'): string {
  const wanted = typeof by === 'string' ? by : by?.folder || by?.category || '';
  const isAsItStands = wanted.startsWith('rcp:') || state.config.folders?.some(({ name }) => name === wanted);
  // A folder "School/Term 3" is called "Term 3".
  return (isAsItStands ? wanted : wanted.split('/').at(-1)!.trim()) || otherwise;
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

export function fileLabel(child: string): string {
  return `📥 File under ${isForAll(child) ? 'everyone' : child}`;
}
