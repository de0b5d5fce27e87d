// Where a recipe or a whole folder goes out from: as a link, a picture, a mail, or on paper.

import type { Person } from '../../shared/document';
import { $, toast } from '../core/basics';
import { openDialog, titled, type Dialog } from '../core/forms/dialogs';
import { html, type Html } from '../core/markup';
import { state } from '../core/state';
import { familyLabel } from '../people/family-label';
import { _recipeShareApplyHeadlineDesk, headline } from './headline';
import { _rcdFitPreview, _recipePrintDesk, paper, showPage } from './paper';
import { recipeShareLinkDesk } from './share-link';
import { recipientsTyped, sendRecipeMail } from './share-mail';
import { recipeShareCardDesk } from './share-picture';
import {
  _recipeShareHtmlNowDesk,
  _recipeShareTargetDesk,
  outgoing,
  setShareTarget,
  type ShareKind,
} from './share-target';

let dialog: Dialog | null = null;

export function openRecipeShareDesk(kind: ShareKind, id: string): void {
  setShareTarget(kind, id);
  const target = _recipeShareTargetDesk();
  if (!target) return toast('Nothing to share yet');
  const { folder, items, name } = target;
  const count = folder ? ` (${items.length} ${items.length === 1 ? 'recipe' : 'recipes'})` : '';
  dialog = openDialog(
    html`<div class="proof">
        <small>Preview — the page they'll get, and what prints</small>
        ${paper('rcdSharePrev', name)}
      </div>
      ${titled(`📤 Share “${name}”${count}`)}
      <div class="side">
        <label class="labelled">
          <span>Headline — who it's from</span>
          <input
            id="rcdHl"
            class="field"
            value="${familyLabel()}"
            placeholder="${familyLabel()}"
            data-on-input="_recipeSharePreviewDesk"
          />
        </label>
        <label class="tick"><input id="rcdHlSave" type="checkbox" /> Save this as our family name</label>
        <fieldset>
          <legend class="field-label">Send it to</legend>
          ${contacts()}
          <input
            id="rcdEmExtra"
            class="field"
            type="email"
            placeholder="someone@mail.example"
            aria-label="Another email address"
          />
        </fieldset>
        <div class="ways">
          ${way('link', '🔗 Share a link')} ${way('card', '📸 As a photo')}
          ${way('email', folder ? '📧 Email the folder' : '📧 Email the recipe')} ${way('print', '🖨 Print')}
        </div>
      </div>`,
    { level: 210, className: 'printed share' },
  );
  _recipeSharePreviewDesk();
}

export function _recipeSharePreviewDesk(): void {
  const frame = $<HTMLIFrameElement>('rcdSharePrev');
  if (!frame) return;
  // While somebody types, a page drawn anew at each letter would flicker.
  const whose = frame.contentDocument?.querySelector('.whose');
  if (!whose) return showPage(frame, _recipeShareHtmlNowDesk(headline(), true));
  whose.textContent = headline();
  _rcdFitPreview(frame);
}

export async function _recipeShareGoDesk(way: string): Promise<void> {
  const target = _recipeShareTargetDesk();
  if (!target) return;
  const famName = _recipeShareApplyHeadlineDesk();
  if (way === 'print')
    return _recipePrintDesk(_recipeShareHtmlNowDesk(famName, true, await outgoing(target)));
  const to = way === 'email' ? recipientsTyped() : [];
  if (!to) return;
  dialog?.close();
  if (way === 'link') await recipeShareLinkDesk(famName);
  if (way === 'card') await recipeShareCardDesk(famName);
  if (way === 'email') await sendRecipeMail(famName, to);
}

function contacts(): Html {
  const reachable = state.people.filter(({ email }) => email?.trim());
  if (!reachable.length)
    return html`<p class="quiet small">No contacts with an email yet — type one below.</p>`;
  return html`<div class="to">${reachable.map(contact)}</div>`;
}

function contact({ name, email }: Person): Html {
  return html`<label class="tick">
    <input class="rcdEmChk" type="checkbox" value="${email}" />
    <span><b>${name || email}</b>${name && html` <small>${email}</small>`}</span>
  </label>`;
}

function way(id: string, label: string): Html {
  return html`<button class="button by-${id}" data-do="_recipeShareGoDesk" data-id="${id}">${label}</button>`;
}
