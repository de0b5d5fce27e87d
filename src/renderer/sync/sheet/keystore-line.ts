// A computer that is in its family and can't open the key to it: why that is, and the one thing that helps.

import type { KeystoreTrouble } from '../../../shared/bridge/secrets';
import { $ } from '../../core/basics';
import { html, render } from '../../core/markup';
import { HOST } from '../../core/state';
import { _sync } from '../../core/sync-state';

const WAITS = 'Nothing is lost: what is added here and on your phones is exchanged once it is open.';

const words = (): Record<KeystoreTrouble, [title: string, why: string, button: string]> => ({
  locked: [
    `This ${HOST}’s keychain is locked`,
    `The key to your family is in it, so nothing is sent or received. ${WAITS}`,
    'Unlock it',
  ],
  refused: [
    `This ${HOST}’s keychain stayed locked`,
    `Kinhaven asked for its password and got none. The key to your family is in it. ${WAITS}`,
    'Ask me again',
  ],
  none: [
    `This ${HOST} has no keychain`,
    `The key to your family was kept in one, so nothing is sent or received. If it worked on this ${HOST} before, log out of the ${HOST} and in again. If your records came here from another computer, link this one up.`,
    'Link it up again',
  ],
});

/** In place of the sheet's other controls, which would offer to begin what is there already. */
export function drawKeystore(): void {
  const place = $('syncKeystore')!;
  const trouble = _sync.relay.keystore;
  place.hidden = !trouble;
  $('syncTitle')!.textContent = trouble ? 'Sync is waiting' : 'Turn on Sync';
  if (!trouble) return place.replaceChildren();
  const [title, why, button] = words()[trouble];
  render(
    place,
    html`<h3>${title}</h3>
      <p>${why}</p>
      <button class="button gold" data-do="openKeystore">${button}</button>`,
  );
}
