// The form that writes health records and changes them.

import { getTodayStr, _ymdLocal } from '../../shared/days';
import type { Moment, Scope } from '../../shared/document';
import { sizeIn } from '../../shared/health-facts';
import { $, HERE_ONLY, toast, uid, valueOf } from '../core/basics';
import { changedFields } from '../core/forms/changed-fields';
import { dateField, datesAreWhole, dayIn } from '../core/forms/date-field';
import { toDate } from '../core/dates';
import { titled, type Dialog } from '../core/forms/dialogs';
import { wordsWritten } from '../core/forms/dictation';
import { chip, dictated } from '../core/forms/fields';
import { html, render, update, type Html } from '../core/markup';
import { switchView } from '../core/views';
import { openWriting } from '../core/forms/writing-dialog';
import { deleteEventConfirm } from '../moments/delete';
import { addEvent, momentById, redrawMoments, saidOf } from '../moments/store';
import { NOT_SAVED, keepChange } from '../sharing/change';
import { changeRecord } from '../sharing/health-records';
import { _healthDefaultScope } from '../sharing/scopes';
import { isPhonesToSay, mayHide, saidHere, sharedWords, staysHere } from '../sharing/stays-here';
import { copyLeftBehind } from './actions';
import { holdFile, type AttachedFile } from './form-file';
import { HKINDS } from './kinds';
import { _healthMembers, healthKid, memberOptions, personName } from './people';

interface Form extends AttachedFile {
  dialog: Dialog;
  /** The record that is being changed; null for a new one. */
  record: Moment | null;
  kind: string;
  scope: Scope;
  /** Until the parent says who can see the record, the default of the person it is about does. */
  isScopeChosen: boolean;
  saving: boolean;
  /** What was written for another kind: a hasty choice mustn't cost it. */
  written: Partial<Moment>;
  /** What it said at first. */
  shown: Partial<Moment>;
}

let form: Form | null = null;

/** With a record's id the form changes it; else it begins a new one, for the person whom the view shows. */
export function openHealthRecord(id = ''): void {
  if (!anybodyThere()) return;
  closeHealthRecord();
  const record = momentById(id) ?? null;
  const [first] = _healthMembers();
  const person = record ? record.kidId : healthKid() || first?.id;
  const dialog = openWriting(frame(record, person), {
    width: 620,
    className: 'health-form',
    read: () => !!form && isTouched(form),
    files: () =>
      [form, form?.shown].flatMap((each) => [each?.photo, each?.origPhoto, each?.attachment?.path]),
    onClose() {
      form = null;
      holdFile(null);
    },
  });
  form = {
    dialog,
    record,
    id: record?.id ?? uid(),
    kind: record ? record.hkind || 'other' : 'immunisation',
    photo: record?.photo ?? null,
    origPhoto: record?.origPhoto,
    attachment: record?.attachment ?? null,
    isAttaching: false,
    scope: record ? (record.scope === 'shared' ? 'shared' : 'private') : _healthDefaultScope(person),
    isScopeChosen: !!record,
    saving: false,
    written: {},
    shown: {},
  };
  renderHrChoices();
  renderHrExtra();
  holdFile(form);
  form.shown = readForm(form);
}

/** Nobody's health can be written down before somebody has a name. */
export function anybodyThere(): boolean {
  if (_healthMembers().length) return true;
  toast('Add your name or a child first');
  switchView('settings');
  return false;
}

export function closeHealthRecord(): void {
  form?.dialog.close();
}

export function setHrKind(kind: string): void {
  if (!form) return;
  Object.assign(form.written, readForm(form));
  form.kind = kind;
  renderHrChoices();
  renderHrExtra();
}

export function setHrScope(scope: string): void {
  if (!form || !mayHide(form.record)) return;
  form.scope = scope === 'shared' ? 'shared' : 'private';
  form.isScopeChosen = true;
  renderHrChoices();
}

export function chooseHrPerson(id: string): void {
  if (!form || form.isScopeChosen) return;
  form.scope = _healthDefaultScope(id);
  renderHrChoices();
}

export async function saveHealthRecord(): Promise<void> {
  const asked = form;
  if (!(await wordsWritten()) || !form || form !== asked || form.saving) return;
  if (form.isAttaching) {
    form.isAttaching = false;
    return toast('The attachment isn’t here yet — save again to go without it');
  }
  if (!datesAreWhole(form.dialog.card)) return;
  const fields = readForm(form);
  if (!fields.title && !fields.text && !fields.photo && !fields.attachment)
    return toast('Add a title or a note first');
  form.saving = true;
  // Deleted on another device in the meantime, it becomes a new one: what was written here isn't lost.
  const held = form.record && momentById(form.record.id);
  const saving = held
    ? change(held, changedIn(form), form.shown)
    : add({ ...fields, ...(!form.record && { id: form.id }) });
  form.dialog.close();
  toast(await saving);
}

export async function deleteHealthRecord(): Promise<void> {
  const id = form?.record?.id;
  if (!id) return;
  await deleteEventConfirm(id);
  if (!momentById(id) && form?.record?.id === id) closeHealthRecord();
}

async function add(fields: Partial<Moment>): Promise<string> {
  return saidOf(await addEvent(fields), savedFor(fields.kidId));
}

async function change(record: Moment, fields: Partial<Moment>, shown: Partial<Moment>): Promise<string> {
  const copy = record.scope === 'shared' && fields.scope === 'private' ? copyLeftBehind([record]) : '';
  // One parent may measure a child's height while the other writes down the weight.
  const growth = fields.growth && {
    growth: { ...record.growth, ...changedFields(fields.growth, shown.growth ?? {}) },
  };
  changeRecord(record, { ...fields, ...growth });
  const saved = await keepChange('events', { draw: redrawMoments });
  return saved ? saidHere(`${savedFor(record.kidId)}${copy}`) : NOT_SAVED;
}

/** The form begins with the first parent: who meant a child sees it here. */
function savedFor(person: string | null | undefined): string {
  return `Health record saved ✓ for ${personName(person)}`;
}

/** What a parent has changed. The rest may have become something else on another device, and stays. */
function changedIn(asked: Form): Partial<Moment> {
  const none = { growth: undefined, vaccine: undefined, nextDue: undefined, severity: undefined };
  const fields: Partial<Moment> = { ...none, origPhoto: undefined, ...readForm(asked) };
  const now = { text: momentById(asked.record?.id)?.text };
  if (asked.kind === asked.shown.hkind) return changedFields(fields, asked.shown, now);
  // What only the old kind had goes with it.
  return { ...none, ...changedFields(fields, { ...asked.shown, ...none }, now) };
}

function isTouched(asked: Form): boolean {
  const written = { ...asked.written, ...readForm(asked) };
  if (asked.record) {
    const shown = ofOneKind(asked.shown);
    const isNew = (each: unknown): boolean => !!each && !shown.includes(each);
    return Object.keys(changedIn(asked)).length > 0 || ofOneKind(written).some(isNew);
  }
  const { title, text, photo, attachment } = written;
  return [title, text, photo, attachment, ...ofOneKind(written)].some(Boolean);
}

/** What is typed into fields that only some kinds have. */
function ofOneKind({ vaccine, nextDue, growth }: Partial<Moment>): unknown[] {
  return [vaccine, nextDue, ...Object.values(growth ?? {})];
}

function readForm({ kind, scope, photo, origPhoto, attachment }: Form): Partial<Moment> {
  const [date, nextDue] = [dayIn('hrDate'), dayIn('hrNext')];
  return {
    type: 'health-record',
    hkind: kind,
    kidId: valueOf('hrKid'),
    ts: (date ? toDate(date) : new Date()).toISOString(),
    title: valueOf('hrTitle'),
    text: valueOf('hrNotes'),
    photo: photo || '',
    ...(origPhoto && { origPhoto }),
    attachment: attachment ?? null,
    folderId: 'health',
    newsletterExclude: true,
    scope,
    ...(kind === 'growth' && {
      growth: {
        weight: sizeIn('kg', valueOf('hrWeight')),
        height: sizeIn('cm', valueOf('hrHeight')),
        head: sizeIn('cm', valueOf('hrHead')),
      },
    }),
    ...(kind === 'immunisation' && { vaccine: valueOf('hrVaccine') }),
    ...(nextDue && { nextDue: toDate(nextDue).toISOString() }),
    ...(kind === 'allergy' && { severity: valueOf('hrSeverity') }),
  };
}

function frame(record: Moment | null, person: string | null | undefined): Html {
  const date = record?.ts ? _ymdLocal(toDate(record.ts)) : getTodayStr();
  return html`${titled(record ? 'Edit health record' : 'Add a health record')}
    <div>
      <p class="field-label">Type</p>
      <div id="hrKinds" class="chips" role="group" aria-label="Type"></div>
    </div>
    <div class="fields about">
      <label class="labelled">
        <span>For</span>
        <select id="hrKid" class="field" data-on-change="chooseHrPerson">
          <option value="">👪 Family</option>
          ${memberOptions(person)}
        </select>
      </label>
      <label class="labelled"> <span>Date</span>${dateField({ id: 'hrDate', value: date })} </label>
      <label class="labelled">
        <span>Title</span>
        <input
          id="hrTitle"
          class="field"
          placeholder="e.g. 6-week immunisations"
          value="${record?.title}"
          autofocus
        />
      </label>
    </div>
    <div id="hrExtra" class="fields"></div>
    <div>
      <label class="field-label" for="hrNotes">Notes</label>
      ${dictated('hrNotes', 'What happened, what was said, what to remember…', record?.text)}
    </div>
    <div>
      <p class="field-label">
        Attachment <span class="faint">— photo of a document · a PDF · any file</span>
      </p>
      <div id="hrAttachPrev" class="row"></div>
    </div>
    <div>
      <p class="field-label">
        Who can see this
        <span class="faint"
          >—
          ${
            staysHere(record ?? undefined)
              ? HERE_ONLY
              : isPhonesToSay(record)
                ? 'managed from your phone'
                : 'health is shared with your co-parent unless you make it private'
          }</span
        >
      </p>
      <div id="hrScopes" class="chips" role="group" aria-label="Who can see this"></div>
    </div>
    <div class="end">
      ${record && html`<button class="button bad first" data-do="deleteHealthRecord">Delete</button>`}
      <button class="button bare" data-do="closeDialog">Cancel</button>
      <button class="button gold" data-do="saveHealthRecord">Save record</button>
    </div>`;
}

function renderHrChoices(): void {
  if (!form) return;
  const { kind, scope } = form;
  update(
    $('hrKinds'),
    html`${HKINDS.map(({ id, icon, label }) => chip('setHrKind', id, `${icon} ${label}`, id === kind))}`,
  );
  update(
    $('hrScopes'),
    html`${chip('setHrScope', 'private', '🔒 Private to me', scope === 'private')}
    ${chip('setHrScope', 'shared', sharedWords('👪 Share with co-parent', form.record ?? undefined), scope === 'shared')}`,
  );
}

/** The fields of the chosen kind, with what was written or the record already says. */
export function renderHrExtra(): void {
  const extra = form && EXTRAS[form.kind];
  const box = $('hrExtra');
  if (!box) return;
  box.hidden = !extra;
  render(box, extra ? extra({ ...form?.record, ...form?.written }) : html``);
}

const EXTRAS: { [kind: string]: (record: Partial<Moment>) => Html } = {
  growth: ({ growth }) =>
    html`${measure('hrWeight', 'Weight (kg)', growth?.weight)}
    ${measure('hrHeight', 'Height (cm)', growth?.height)} ${measure('hrHead', 'Head (cm)', growth?.head)}`,

  immunisation: ({ vaccine, nextDue }) =>
    html`<label class="labelled">
        <span>Vaccine</span>
        <input id="hrVaccine" class="field" placeholder="e.g. 6-in-1, MMR, Rotavirus" value="${vaccine}" />
      </label>
      ${next('Next due', nextDue)}`,

  appointment: ({ nextDue }) => next('Follow-up / next appointment', nextDue),

  allergy: ({ severity }) =>
    html`<label class="labelled">
      <span>Severity</span>
      <select id="hrSeverity" class="field">
        <option value="">—</option>
        ${['mild', 'moderate', 'severe'].map(
          (each) => html`<option ${each === severity && 'selected'}>${each}</option>`,
        )}
      </select>
    </label>`,

  document: () =>
    html`<p class="quiet wide">Attach the letter / report below — a photo of it or the PDF.</p>`,
};

/** Not the browser's field for numbers: it makes 246 of "24,6", and drops what a phone has written with its unit. */
function measure(id: string, label: string, value = ''): Html {
  return html`<label class="labelled">
    <span>${label}</span>
    <input id="${id}" class="field" inputmode="decimal" value="${value}" />
  </label>`;
}

function next(label: string, nextDue: string | undefined): Html {
  return html`<label class="labelled">
    <span>${label}</span>
    ${dateField({ id: 'hrNext', value: nextDue && _ymdLocal(toDate(nextDue)) })}
  </label>`;
}
