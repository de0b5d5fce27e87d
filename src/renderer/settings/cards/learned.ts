// What the app has picked up from how a parent files mail, each thing to be taken back with one press.

import type { Child, ChildFact, SenderRule } from '../../../shared/document';
import { toast } from '../../core/basics';
import { html, type Html } from '../../core/markup';
import { childOfRule, forgetSenderRule } from '../../core/family/sender-rules';
import { state } from '../../core/state';
import { refresh } from '../../core/views';
import { syncPushSoon } from '../../sharing/ask-for-pass';
import { keepChange, NOT_SAVED } from '../../sharing/change';
import { folderById } from '../../sharing/folders';
import { entry, type Card, twoLines } from '../card';

export const learned: Card = {
  draw() {
    const rules = Object.entries(state.memory.senderRules).toSorted(
      ([, a], [, b]) => (b.lastUsed || 0) - (a.lastUsed || 0),
    );
    const known = state.family.filter(({ id }) => factsOf(id).length > 0);
    return entry(
      '🧠',
      'What Kinhaven has learned',
      html`<p class="quiet small">
          These are the filing habits and facts Kinhaven has picked up from you. It’s all yours to change —
          remove anything it got wrong.
        </p>
        <h4 class="label">Filing rules</h4>
        ${
          rules.length
            ? html`<div class="long">${rules.map(ruleRow)}</div>`
            : html`<p class="quiet">
                Nothing learned yet — file a few emails and I’ll remember which folder each sender belongs in.
              </p>`
        }
        ${
          known.length > 0 &&
          html`<h4 class="label">Facts about the children</h4>
            <div class="long facts">${known.map(factsRows)}</div>`
        }`,
    );
  },
  actions: {
    forgetLearnedRule: ({ dataset }) => forgetRule(dataset['email'] ?? ''),
    forgetChildFact: ({ dataset }) => forgetChildFact(dataset['kid'] ?? '', dataset['fact'] ?? ''),
  },
};

function ruleRow([email, rule]: [string, SenderRule]): Html {
  const { folderId, folderName, hitCount } = rule;
  const child = childOfRule(rule);
  const folder = folderById(folderId);
  const place = folder ? `${folder.icon || '📁'} ${folder.name}` : `📁 ${folderName}`;
  const more = `${child ? ` · for ${child}` : ''}${hitCount > 1 ? ` · used ${hitCount}×` : ''}`;
  return html`<div class="line" data-key="${email}">
    <div>${twoLines(email, `→ ${place}${more}`)}</div>
    <button
      class="button small bare bad"
      data-do="forgetLearnedRule"
      data-email="${email}"
      aria-label="Forget ${email}"
    >
      Forget
    </button>
  </div>`;
}

function factsRows({ id, name }: Child): Html {
  return html`<h5 data-key="${id}">${name}</h5>
    ${factsOf(id).map(
      ({ text }) =>
        html`<div class="line" data-key="${id} ${text}">
          <div>${text}</div>
          <button
            class="button small bare bad"
            data-do="forgetChildFact"
            data-kid="${id}"
            data-fact="${text}"
            aria-label="Remove ${text}"
          >
            Remove
          </button>
        </div>`,
    )}`;
}

async function forgetRule(email: string): Promise<void> {
  const saving = forgetSenderRule(email);
  refresh('settings');
  syncPushSoon();
  if (!(await saving)) toast(NOT_SAVED);
}

/** Facts never leave this computer, so nobody else has to forget them. */
export async function forgetChildFact(kidId: string, fact: string): Promise<void> {
  const facts = factsOf(kidId);
  if (!facts.length) return;
  state.config.childProfiles![kidId]!.facts = facts.filter(({ text }) => text !== fact);
  await keepChange('config', {
    draw: () => refresh('settings'),
    say: 'Removed — Kinhaven will forget that',
  });
}

function factsOf(kidId: string): ChildFact[] {
  const { childProfiles = {} } = state.config;
  return (Object.hasOwn(childProfiles, kidId) && childProfiles[kidId]?.facts) || [];
}
