// A computer that joined a family carries on as the home of a new one. The order keeps anything from being lost by
// accident: the typed word, a backup of all that is to go, the new account, and only then the removal.

import type { Settling } from '../../shared/bridge/relay-account';
import type { Lists, LettersCards } from '../../shared/document';
import { $, attempt, reasonOf, showScreen, toast } from '../core/basics';
import { enterMain } from '../core/start/boot';
import { ask } from '../core/forms/dialogs';
import { ensureFolders } from '../core/records/ensure-folders';
import { savesSettled } from '../core/records/saving';
import { noteAccount } from '../core/family/family-account';
import { call } from '../core/hooks';
import { letGo } from '../core/records/loose-files';
import { html, render, type Html } from '../core/markup';
import {
  ensureLettersCards,
  ensureLists,
  HOST,
  saveConfig,
  saveEvents,
  saveLetttersCards,
  saveListOps,
  saveLists,
  savePeople,
  state,
} from '../core/state';
import { folderItemCount } from '../folders/rules';
import { keptFolders, keptMoments, NOTHING, rowFolders, type Keeping } from './keeping';
import { backUp, surelySave, typedWord } from './messages';

type Mode = 'all' | 'pick' | 'fresh';

const OPTIONS: { readonly [mode in Mode]: { title: Html; text: string } } = {
  all: {
    title: html`Keep everything <small>(recommended)</small>`,
    text: 'All your moments, folders, calendar, lists and contacts — exactly as they are, now fully yours.',
  },
  pick: {
    title: html`Let me pick`,
    text: 'Choose which folders and sections come along. What you leave behind is removed from this app — after a full backup is saved.',
  },
  fresh: {
    title: html`Start completely fresh`,
    text: 'An empty Kinhaven. Everything here now is saved to a full backup first — photos and videos in it stay readable on any computer, no Kinhaven needed.',
  },
};

const CREATE = 'Create my Kinhaven';

let _soMode: Mode = 'all';

export function startOwnKinhaven(): void {
  ensureFolders(state.config);
  ensureLettersCards();
  render($('s-start-own'), startOwnScreen());
  _soPick(_soMode);
  showScreen('s-start-own');
}

export function _soPick(mode: Mode): void {
  _soMode = mode;
  const radio = document.querySelector<HTMLInputElement>(`[name="soMode"][value="${mode}"]`);
  if (radio) radio.checked = true;
  const list = $('soPickList');
  if (list) list.hidden = mode !== 'pick';
}

export async function doStartOwn(button: HTMLButtonElement): Promise<void> {
  const form = button.closest('fieldset');
  if (!form || form.disabled) return;
  const keeping = _soMode === 'all' ? null : _soMode === 'pick' ? ticked(form) : NOTHING;
  const question = `Create your own Kinhaven from this computer? This ${HOST} becomes that family's source of truth. The family you came from is untouched and keeps everything it has. Type CREATE to confirm.`;
  if (!(await typedWord(question, 'CREATE'))) return;

  // The whole form: a backup can take hours, and nothing may be chosen anew or begun twice in the meantime.
  form.disabled = true;
  tellProblem('');
  try {
    // The records change sides while no page has them, and the new page goes on from there.
    if (await hasAccount(keeping, button)) return location.reload();
  } catch (error) {
    tellProblem(`Error: ${reasonOf(error)}`);
  }
  void call('holdSync', false);
  form.disabled = false;
  button.textContent = CREATE;
}

async function hasAccount(keeping: Keeping | null, button: HTMLButtonElement): Promise<boolean> {
  button.textContent = keeping ? 'Backing up…' : 'Setting up…';
  if (keeping && !(await backedUp())) return false;
  button.textContent = 'Setting up…';
  // A sync pass in between would send to the new account what is left behind.
  await call('holdSync', true);
  const answer = await kinhaven.relay.startOwn(keeping && { ...keeping, rows: [...keeping.rows] });
  if (!answer.ok) tellProblem(`Couldn’t set up the new account: ${answer.error}`);
  else await savesSettled();
  return answer.ok;
}

async function backedUp(): Promise<boolean> {
  toast('First: choose where to save the backup');
  const end = await backUp();
  // It can take hours. Whoever followed the link of a fresh invite meanwhile may be back in the family.
  if (end === 'made') return !!$('s-start-own')?.classList.contains('active');
  if (end === 'canceled')
    return !!(await ask(
      'No backup was made.\n\nWithout one, whatever you leave behind is permanently removed from this computer. Continue anyway?',
      'Continue without a backup',
    ));
  tellProblem(`Backup failed: ${end.failed}`);
  return false;
}

/** On the page that was loaded since this computer has an account of its own. */
export async function beginOwn({ account, keeping }: Settling): Promise<void> {
  const removals = keeping ? leaveBehind({ ...keeping, rows: new Set(keeping.rows) }) : [];
  const { config } = state;
  noteAccount(account);
  Object.assign(config, { isCoParent: false, archiveMachine: false, coParentAccess: null });
  // Neither a phone nor another parent is in this family yet.
  config.onboard = { ...config.onboard, phone: '', coparent: '' };
  // The settings last: until they name the new account, the next start does all of this again.
  for (const save of [...removals, saveConfig]) await surelySave(save);
  // What still names one of the pictures keeps it.
  if (keeping) void attempt('Pictures left behind', async () => letGo(await kinhaven.carried.all()));
  call('_setLockUi', false);
  await attempt('Sync status', () => call('refreshSyncStatus'));
  enterMain();
  toast("✓ This is your own Kinhaven now — you're the admin");
}

/** Removes records only: the media of moments that go stay in the archive folder. Answers the saves that it takes. */
function leaveBehind(keeping: Keeping): (() => Promise<boolean>)[] {
  const saves = [saveEvents];
  const { config } = state;
  const folders = ensureFolders(config);
  state.events = keptMoments(state.events, folders, keeping);
  config.folders = keptFolders(folders, keeping);
  for (const folder of folders)
    if (!config.folders.includes(folder)) void attempt('Folder tab', () => call('folderRemoved', folder.id));

  if (!keeping.calendar) {
    state.calendar = { events: [], deleted: [] };
    saves.push(async () => (await kinhaven.calendar.replaceAll({ events: [] })).ok);
  }
  if (!keeping.lists) {
    state.lists = {} as Lists;
    ensureLists();
    state.lettersCards = {} as LettersCards;
    ensureLettersCards();
    // Its ops speak of the lists that went.
    state.listOps = [];
    saves.push(saveLists, saveLetttersCards, saveListOps);
  }
  if (!keeping.people) {
    state.people = [];
    delete config._formerNames;
    saves.push(savePeople);
  }
  return saves;
}

function ticked(form: HTMLElement): Keeping {
  const boxes = [...form.querySelectorAll<HTMLInputElement>('[data-so-keep]:checked')];
  const rows = new Set(boxes.map((box) => box.dataset['soKeep'] ?? ''));
  return { rows, calendar: rows.has('_cal'), lists: rows.has('_lists'), people: rows.has('_people') };
}

function tellProblem(words: string): void {
  const line = $('soProblem');
  if (line) line.textContent = words;
}

function startOwnScreen(): Html {
  return html`<fieldset class="threshold">
    <header>
      <p class="label">Your own Kinhaven</p>
      <h1>Start your own — <em>choose what it begins with</em></h1>
      <p class="lead">
        Your copy of the family archive already lives on this computer. Your new Kinhaven can start with all
        of it, just the parts you choose, or a clean slate.
      </p>
    </header>
    ${(['all', 'pick', 'fresh'] as const).map(optionOf)}
    <p class="hint">
      Your children stay set up in every option, and either way this ends the old shared account for this
      computer — reconnecting later would need a fresh invite.
    </p>
    <p class="error" id="soProblem" role="alert"></p>
    <button class="button gold" data-do="doStartOwn">${CREATE}</button>
    <button class="back" data-do="startOwnBack">← back</button>
  </fieldset>`;
}

function optionOf(mode: Mode): Html {
  const { title, text } = OPTIONS[mode];
  return html`<div class="card option">
    <label class="tick">
      <input type="radio" name="soMode" value="${mode}" data-on-change="_soPick" />
      <span><b>${title}</b><span>${text}</span></span>
    </label>
    ${mode === 'pick' && html`<div id="soPickList" hidden>${pickList()}</div>`}
  </div>`;
}

function pickList(): Html {
  const row = (key: string, icon: string, name: string | undefined, count: string | number = '') =>
    html`<label class="tick">
      <input type="checkbox" data-so-keep="${key}" checked />
      <span>${icon} ${name}</span><small>${count}</small>
    </label>`;
  const entries = state.calendar.events.length;
  return html`${row('timeline', '📖', 'Timeline moments (not in a folder)', folderItemCount('timeline'))}
    ${rowFolders(state.config.folders ?? []).map(({ id, icon, name }) =>
      row(id, icon || '📁', name, folderItemCount(id)),
    )}
    <hr />
    ${row('_cal', '📅', 'Calendar', `${entries} ${entries === 1 ? 'entry' : 'entries'}`)}
    ${row('_lists', '📝', 'Lists, notes & letters')}
    ${row('_people', '🧑\u200d🤝\u200d🧑', 'Contacts', state.people.length)}`;
}
