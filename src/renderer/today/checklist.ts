// The checklist at the top of Today.

import { $ } from '../core/basics';
import { html, update, type Html } from '../core/markup';
import { saveConfig } from '../core/state';
import { _onboard, isStepDone, stepsHere, type OnboardStep } from './onboard';

export function renderOnboardChecklist(): void {
  const steps = stepsHere();
  const done = steps.filter(({ id }) => isStepDone(id)).length;
  update(
    $('onboardChecklist'),
    _onboard().hidden ? html`` : done === steps.length ? allSet() : checklist(steps, done),
  );
}

export async function onboardSkip(id: string): Promise<void> {
  _onboard()[id] = 'skipped';
  renderOnboardChecklist();
  await saveConfig();
}

/** For good. */
export async function onboardHide(): Promise<void> {
  _onboard().hidden = true;
  renderOnboardChecklist();
  await saveConfig();
}

function allSet(): Html {
  return html`<section class="card panel all-set">
    <span>🎉</span>
    <p><b>You're all set.</b> Your family hub is up and running.</p>
    <button class="button" data-do="onboardHide">Done</button>
  </section>`;
}

function checklist(steps: readonly OnboardStep[], done: number): Html {
  return html`<section class="card panel checklist">
    <h2>
      ✨ Set up your family hub
      <small>
        ${done} of ${steps.length} done
        <button class="link" data-do="onboardHide">hide</button>
      </small>
    </h2>
    <ul>
      ${steps.map(rowOf)}
    </ul>
  </section>`;
}

function rowOf(step: OnboardStep): Html {
  const { id, icon, label, hint, button, skippable } = step;
  if (isStepDone(id))
    return html`<li class="done" data-key="${id}">
      <span class="mark" role="img" aria-label="Done">✓</span>
      <div>${icon} <s>${label}</s>${_onboard()[id] === 'skipped' && ' (skipped)'}</div>
    </li>`;
  return html`<li data-key="${id}">
    <span class="mark" role="img" aria-label="To do"></span>
    <div>${icon} ${label} ${hint && html`<small>${hint}</small>`}</div>
    ${
      button &&
      html`<button class="button small" data-do="${button.action}" data-view="${button.view}">
        ${button.label}
      </button>`
    }
    ${
      skippable &&
      html`<button class="link" data-do="onboardSkip" data-id="${id}" title="Skip this step">skip</button>`
    }
  </li>`;
}
