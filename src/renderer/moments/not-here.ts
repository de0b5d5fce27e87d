// What stands where moments should be that this computer has lost. A family that has them mustn't read that it has none.

import { html, type Html } from '../core/markup';
import { HOST, state } from '../core/state';
import { lacksMoments } from '../sharing/lacking';

/** What hasn't come back after this long doesn't come by itself, and what is empty is only that. */
const HOPE = 14 * 86_400_000;

/** To stand in an `empty`; false where nothing is missing. `isAll`: there is no moment at all, and then a single missing one counts too. */
export function notHere(isAll = false): Html | false {
  const { _lostMoments: since = 0, _lostRecords: lost } = state.config;
  return (
    (Date.now() - since < HOPE || (isAll && lacksMoments())) &&
    html`<h2>Your moments aren’t here right now</h2>
      <p>
        This ${HOST} couldn’t read them. Nothing was deleted: the damaged file is kept, and your photos and
        videos are where they were.
      </p>
      <p>
        ${
          lost === 'maybe'
            ? 'Quit Kinhaven and open it again. What is still missing then comes back from your family’s phones and other computers, if you have any connected.'
            : 'From your family’s phones and other computers, if you have any connected, they come back by themselves, a few minutes after these are on.'
        }
        Your last backup has them too.
      </p>
      <button class="button gold" data-do="openComposer">+ Capture a moment</button>`
  );
}
