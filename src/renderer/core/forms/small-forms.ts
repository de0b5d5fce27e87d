// The two small forms that everybody uses: a few fields, and one line of text.

import { dateField, datesAreWhole, dayIn } from './date-field';
import { openDialog } from './dialogs';
import { html, type Html } from '../markup';

export interface FormRow {
  key: string;
  label?: string;
  /** `textarea`, or the kind of a one-line field: `text`, `date`, `time` … */
  type?: string;
  placeholder?: string;
  value?: string;
  /** Read on the first row only: false lets it be empty. */
  required?: boolean;
}

/** A small form. `onSave` receives the trimmed values once the form has gone, and never when it is cancelled. */
export function openMiniForm<Row extends FormRow>(form: {
  title: string;
  rows: readonly Row[];
  okLabel?: string;
  onSave(values: Record<Row['key'], string>): unknown;
}): void {
  const { card, close } = openDialog(
    html`<h2>${form.title}</h2>
      ${form.rows.map(fieldOf)}
      ${buttons(html`<button class="button gold" data-ok>${form.okLabel ?? 'Save'}</button>`)}`,
    { width: 420, level: 200, ignoresEscape: true },
  );
  const fields = [...card.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>('input, textarea')];
  const [first] = fields;
  const submit = (): void => {
    const values = form.rows.map((row, i) => [row.key, valueOf(fields[i])] as const);
    if (!values[0]?.[1] && form.rows[0]?.required !== false) {
      first?.focus();
      return;
    }
    if (!datesAreWhole(card)) return;
    close();
    void form.onSave(Object.fromEntries(values) as Record<Row['key'], string>);
  };
  card.querySelector('[data-ok]')?.addEventListener('click', submit);
  if (first instanceof HTMLInputElement) onEnter(first, submit);
  first?.focus();
}

/** Asks for one line of text: what was typed, as it was typed, or null when the question was closed. */
export function askText(title: string, placeholder = '', def = ''): Promise<string | null> {
  return new Promise((resolve) => {
    let answer: string | null = null;
    // A word in capitals only confirms a deed: nobody loses it.
    const confirms = /^[A-Z]+$/.test(placeholder) && 'data-confirms';
    const { card, close } = openDialog(
      html`<h2>${title}</h2>
        <input class="field" aria-label="${title}" placeholder="${placeholder}" value="${def}" ${confirms} />
        ${buttons(html`<button class="button gold" data-ok>OK</button>`)}`,
      { width: 420, level: 400, onClose: () => resolve(answer) },
    );
    const field = card.querySelector('input') as HTMLInputElement;
    const settle = (): void => {
      answer = field.value;
      close();
    };
    card.querySelector('[data-ok]')?.addEventListener('click', settle);
    onEnter(field, settle);
    setTimeout(() => field.focus(), 50);
  });
}

function buttons(yes: Html): Html {
  return html`<div class="end"><button class="button bare" data-do="closeDialog">Cancel</button>${yes}</div>`;
}

function fieldOf({ type = 'text', value, placeholder, label }: FormRow): Html {
  let field: Html;
  if (type === 'date') field = dateField({ value });
  else if (type === 'textarea')
    field = html`<textarea class="field" rows="3" placeholder="${placeholder}">${value}</textarea>`;
  else
    field = html`<input
      class="field"
      type="${type}"
      ${type === 'time' && 'step=60'}
      placeholder="${placeholder}"
      value="${value}"
    />`;
  return label ? html`<label class="labelled"><span>${label}</span>${field}</label>` : field;
}

function valueOf(field: HTMLInputElement | HTMLTextAreaElement | undefined): string {
  return field instanceof HTMLInputElement && field.type === 'date'
    ? dayIn(field)
    : (field?.value ?? '').trim();
}

function onEnter(field: HTMLInputElement, run: () => void): void {
  field.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || event.isComposing) return;
    // What gets the focus when the dialog closes must not be pressed by the same key.
    event.preventDefault();
    run();
  });
}
