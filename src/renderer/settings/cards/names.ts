import { $, valueOf } from '../../core/basics';
import { ask } from '../../core/forms/dialogs';
import { html, type Html } from '../../core/markup';
import { emitSyncOp } from '../../core/outbox';
import { state } from '../../core/state';
import { refresh } from '../../core/views';
import { childrensLabel } from '../../people/family-label';
import { keepChange } from '../../sharing/change';
import { entry, type Card } from '../card';

const LONGEST_FAMILY_NAME = 60;

export const names: Card = {
  draw() {
    const { mine, theirs } = shownNames();
    return entry(
      '👤',
      'Names',
      html`<div class="top">
          <p class="quiet small">
            How you two appear on moments, the calendar and to-dos — real names, not "admin" and "co-parent".
          </p>
          <button class="button small" data-do="saveParentNames">Save</button>
        </div>
        <div class="pair">
          ${field('pnMine', 'Your first name', mine, 'e.g. Robin')}
          ${field('pnTheirs', "Your co-parent's first name", theirs, 'e.g. Alex')}
          ${field(
            'pnFamily',
            'Family name — how a shared recipe, newsletter or invitation signs off',
            state.config.familyName?.trim() ?? '',
            childrensLabel(),
          )}
        </div>
        <p class="quiet small">
          Leave it blank and we'll use <b>${childrensLabel()}</b>. Set it to lead with your surname — “The
          Hartley Family”.
        </p>`,
    );
  },
  open: () => void settle(),
  actions: { saveParentNames },
};

function field(id: string, label: string, value: string, placeholder: string): Html {
  return html`<label class="labelled">
    <span>${label}</span>
    <input
      id="${id}"
      class="field"
      value="${value}"
      placeholder="${placeholder}"
      autocomplete="off"
      data-on-enter="saveParentNames"
    />
  </label>`;
}

function shownNames(): { mine: string; theirs: string } {
  const { isCoParent, parentNames = {}, admin } = state.config;
  if (isCoParent) return { mine: parentNames.coparent ?? '', theirs: parentNames.admin ?? '' };
  const partner = state.people.find(({ relationship }) => relationship === 'partner');
  return {
    mine: parentNames.admin || firstWord(admin?.name),
    theirs: parentNames.coparent || partner?.name || '',
  };
}

export async function saveParentNames(): Promise<void> {
  const { config } = state;
  const [mine, theirs] = [valueOf('pnMine'), valueOf('pnTheirs')].map(firstWord);
  const [admin, coparent] = config.isCoParent ? [theirs, mine] : [mine, theirs];
  const held = { ...config.parentNames };
  config.parentNames = { ...held, ...(admin && { admin }), ...(coparent && { coparent }) };
  // Each name goes by its latest change: one that nobody touched here must not outdo the other parent's.
  const told = {
    ...(admin && admin !== held.admin && { admin }),
    ...(coparent && coparent !== held.coparent && { coparent }),
    ...takeFamilyName(),
  };
  await keepChange('config', {
    // Saved as they are, they go out once more, for a device that missed them.
    tell: () => emitSyncOp({ kind: 'names-op', ...(Object.keys(told).length ? told : config.parentNames) }),
    draw() {
      showKept();
      refresh('settings');
    },
    say: 'Names saved ✓',
    sync: true,
  });
}

/** A blank one takes the family's name away everywhere, so it is told only when it was changed here. */
function takeFamilyName(): { familyName?: string } {
  const { config } = state;
  if (!$('pnFamily')) return {};
  const familyName = valueOf('pnFamily');
  if (familyName === (config.familyName?.trim() ?? '')) return {};
  if (familyName) config.familyName = familyName.slice(0, LONGEST_FAMILY_NAME);
  else delete config.familyName;
  return { familyName };
}

/** A parent comes back to what was typed and never saved: it would look as if it were. */
async function settle(): Promise<void> {
  const fields = ['pnMine', 'pnTheirs', 'pnFamily'].map((id) => $<HTMLInputElement>(id));
  if (fields.some((field) => field && field.value.trim() !== field.defaultValue.trim())) {
    const isWanted = await ask('The names that you wrote here aren’t saved yet.', 'Save them', {
      no: 'Forget them',
      isMild: true,
    });
    if (isWanted) return saveParentNames();
    if (isWanted === null) return;
  }
  showKept();
}

/** One word of two, sixty letters of a long name, and the old name where the field was cleared. */
function showKept(): void {
  const { mine, theirs } = shownNames();
  const kept = { pnMine: mine, pnTheirs: theirs, pnFamily: state.config.familyName ?? '' };
  for (const [id, name] of Object.entries(kept)) {
    const input = $<HTMLInputElement>(id);
    if (input) input.value = name;
  }
}

function firstWord(text = ''): string {
  return text.trim().split(/\s/)[0] ?? '';
}
