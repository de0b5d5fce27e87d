// The settings: one column of cards. It is drawn again whenever something changes that a card shows, also while a parent
// is in the middle of it.

import { $, attempt } from '../core/basics';
import { ensureFolders } from '../core/records/ensure-folders';
import { html, render, update, type Html } from '../core/markup';
import { state } from '../core/state';
import type { Card } from './card';
import { accountEmail } from './cards/account-email';
import { backup } from './cards/backup';
import { children } from './cards/children';
import { coParent } from './cards/co-parent';
import { contacts } from './cards/contacts';
import { diagnostics } from './cards/diagnostics';
import { folderSharing } from './cards/folder-sharing';
import { help } from './cards/help';
import { learned } from './cards/learned';
import { leaving } from './cards/leaving';
import { otherFamilies } from './cards/left-families';
import { names } from './cards/names';
import { newsletter } from './cards/newsletter';
import { notifications } from './cards/notifications';
import { phone } from './cards/phone';
import { photos } from './cards/photos';
import { publicHolidays } from './cards/public-holidays';
import { reclaim } from './cards/reclaim';
import { terms } from './cards/terms';
import { updates } from './cards/updates';
import './settings.css';

interface Sheet {
  title: string;
  cards: readonly Card[];
}

const sheets: readonly Sheet[] = [
  { title: 'Your family', cards: [children, names, accountEmail, contacts] },
  // Inviting the second parent and choosing what they see are one story.
  { title: 'Who sees what', cards: [coParent, folderSharing] },
  { title: 'Newsletter & calendar', cards: [newsletter, publicHolidays] },
  { title: 'How the app runs', cards: [photos, learned, phone, notifications] },
  { title: 'Your own copies', cards: [backup, reclaim] },
  { title: 'Updates & help', cards: [updates, help, diagnostics, terms] },
  { title: '', cards: [otherFamilies, leaving] },
];

export const cards: readonly Card[] = sheets.flatMap((sheet) => sheet.cards);

export function renderDesktopSettings(isOpened = false): void {
  if (!$('settingsInner')) render($('view-settings'), frame());
  const column = $('settingsInner');
  if (!column) return;
  ensureFolders(state.config);
  update(column, html`${sheets.map(drawSheet)}`);
  if (isOpened) for (const card of cards) card.open?.();
  for (const card of cards) void attempt('Settings', () => card.fill?.());
}

function drawSheet({ title, cards: own }: Sheet): Html | false {
  const drawn = own.map((card) => card.draw()).filter((each) => each !== null);
  return (
    drawn.length > 0 &&
    html`<div class="sheet" data-key="${title}">${title && html`<h2>${title}</h2>`}${drawn}</div>`
  );
}

function frame(): Html {
  return html`<header class="head">
      <div>
        <h1>Settings</h1>
        <p>family, contacts, who-sees-what, newsletter & how the app runs</p>
      </div>
    </header>
    <div id="settingsInner"></div>`;
}
