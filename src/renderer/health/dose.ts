// Logging a dose in two taps, also at three in the night.

import { $, toast, valueOf } from '../core/basics';
import { openDialog, titled, type Dialog } from '../core/forms/dialogs';
import { html } from '../core/markup';
import { suggestAgain } from '../core/views';
import { addEvent, saidOf } from '../moments/store';
import { anybodyThere } from './form';
import { healthKid, memberOptions, personName } from './people';
import { COMMON_MEDICINES } from './records';

let dialog: Dialog | null = null;

export function openHealthMed(): void {
  if (!anybodyThere()) return;
  closeHealthMed();
  dialog = openDialog(
    html`${titled('Log a dose')}
      <p class="quiet">So "when did I last give it?" has a real answer — even at 3am.</p>
      <label class="labelled">
        <span>For</span
        ><select id="medKid" class="field">
          ${memberOptions(healthKid())}
        </select>
      </label>
      <div class="stack">
        <input
          id="medName"
          class="field"
          aria-label="Medicine"
          placeholder="Medicine (e.g. Panadol)"
          data-on-enter="logDose"
          autofocus
        />
        <div class="chips" role="group" aria-label="Common medicines">
          ${COMMON_MEDICINES.map(
            (name) => html`<button class="chip" data-do="suggestMed" data-id="${name}">${name}</button>`,
          )}
        </div>
      </div>
      <input
        id="medDose"
        class="field"
        aria-label="Dose"
        placeholder="Dose (e.g. 6 mL)"
        data-on-enter="logDose"
      />
      <div class="end">
        <button class="button bare" data-do="closeDialog">Cancel</button>
        <button class="button gold" data-do="logDose">Log dose — now</button>
      </div>`,
    { width: 420, onClose: () => (dialog = null) },
  );
}

export function closeHealthMed(): void {
  dialog?.close();
}

export function suggestMed(name: string): void {
  const field = $<HTMLInputElement>('medName');
  if (field) field.value = name;
  $('medDose')?.focus();
}

export async function logDose(): Promise<void> {
  if (!dialog) return;
  const [kidId, name, dose] = [valueOf('medKid'), valueOf('medName'), valueOf('medDose')];
  if (!name) return toast('Which medicine?');
  const text = `${name}${dose && ` ${dose}`} given`;
  const adding = addEvent({ kidId, type: 'medicine', med: { name, dose }, text });
  closeHealthMed();
  // The list begins with the first parent, and a feverish night is no time to look twice.
  toast(saidOf(await adding, `Dose logged ✓ for ${personName(kidId)}`));
  suggestAgain('health');
}
