// One moment as a card of the timeline.

import type { Moment } from '../../shared/document';
import { kidById } from '../core/basics';
import { fmtWhen } from '../core/dates';
import { html, lines, type Html } from '../core/markup';
import { mediaUrl } from '../core/media-url';
import { _photoSrc } from '../core/outbox';
import { whoseMoment } from '../health/people';
import { isFilmElsewhere, missingMedia } from '../moments/missing-media';
import { typeLabel, wordsOf } from '../moments/moment';
import { fateOfMoment, type Fate } from '../moments/newsletter';
import { fileName, isPicture, pictureOf } from '../moments/picture';
import { _clipWaiting } from '../moments/waiting-clip';
import { faceOf, initialOf } from '../people/avatar';
import { namesOf } from '../people/contacts';
import { folderById } from '../sharing/folders';
import { mayLeave } from '../sharing/push-set';
import { isFilmHereOnly, keepsArchive, STAYS_HERE, staysHere } from '../sharing/stays-here';

export function momentCard(moment: Moment): Html {
  const kind = typeLabel(moment.type);
  const words = wordsOf(moment);
  const there = namesOf(moment.tags);
  return html`${media(moment)}
    <div class="body">
      <div class="who">
        ${avatar(moment)}<b>${whoseMoment(moment)}</b>
        ${kind && html`<span class="tag">${kind}</span>`}
        <time>${fmtWhen(moment.ts ?? '')}</time>
      </div>
      ${words && html`<p class="caption ${isBareQuote(moment.type, words) && 'said'}">${lines(words)}</p>`}
      ${!!there.length && html`<p class="with">with ${there.join(', ')}</p>`}
      ${keepsArchive() && staysHere(moment) && html`<p class="with">${STAYS_HERE}</p>`}
      ${isFilmHereOnly(moment) && html`<p class="with">💻 The film is on this computer only</p>`}
      <div class="acts">${actionsOf(moment)}</div>
    </div>`;
}

/** Most parents write the quotation marks themselves. */
function isBareQuote(type: string | undefined, words: string): boolean {
  return type === 'quote' && !/^[“"„«‘']/.test(words);
}

/** Parents and the family have an initial and colours of their own. */
function avatar(moment: Moment): Html {
  const { kidId } = moment;
  const person = kidById(kidId);
  if (person && !person.adult) return faceOf(person);
  const colour = kidId === 'adult:coparent' ? 'var(--other)' : 'var(--gold)';
  return html`<span class="avatar" style="--dot: ${colour}" aria-hidden="true"
    >${initialOf(whoseMoment(moment))}</span
  >`;
}

function media(moment: Moment): Html | null {
  const film = _photoSrc(moment.video);
  if (film)
    return html`<video
      class="media"
      controls
      preload="metadata"
      src="${mediaUrl(film)}"
      poster="${mediaUrl(moment.poster)}"
    ></video>`;
  const missing = missingMedia(moment);
  if (missing) return html`<div class="media">${missing}</div>`;
  const photo = _photoSrc(moment.photo);
  if (!photo) return null;
  if (isPicture(photo)) return html`<div class="media">${pictureOf(photo, wordsOf(moment) || 'Photo')}</div>`;
  if (photo.startsWith('data:')) return null;
  return html`<button class="document" data-do="openFolderFile" data-id="${moment.id}" title="Open file">
    📄 ${fileName(photo)}
  </button>`;
}

/** What the relay still holds is a picture. */
function isDocument(photo: Moment['photo']): boolean {
  const file = _photoSrc(photo);
  return !!file && !isPicture(file);
}

function actionsOf(moment: Moment): Html {
  const { id, photo, video, photoEdited, origPhoto, folderOnly } = moment;
  const folder = folderById(moment.folderId);
  const isClip = !!video || _clipWaiting(moment) || isFilmElsewhere(moment);
  const isPhoto = !!_photoSrc(photo) && !isClip && !isDocument(photo);
  // What was filed into a folder goes into no newsletter, also when the folder is gone and it shows here.
  return html`${!!photo && !folderOnly && mayLeave(moment, 'relatives') && newsletterAction(moment)}
  ${
    (!!photo || !!video) &&
    act(
      'openSaveToFolder',
      id,
      folder ? `📁 In: ${folder.name}` : '📁 Save to…',
      'File this into a folder (it can still go in the newsletter)',
    )
  }
  ${
    isPhoto &&
    act(
      'editMomentPhoto',
      id,
      '🎨 photo',
      'Crop, brighten, or enhance this photo — the untouched original is kept',
    )
  }
  ${
    isPhoto &&
    photoEdited &&
    origPhoto &&
    act('revertMomentPhoto', id, '↩ original', 'Put back the untouched original photo — everywhere')
  }
  ${act('editEvent', id, 'edit')} ${act('deleteEventConfirm', id, 'delete', '', 'delete')}`;
}

const SENT = [
  '✅ Sent in a newsletter',
  "This photo already went out in a newsletter — it won't be reused",
] as const;

/** Words and title, by what became of the newsletter that a moment was in. */
const USED: { readonly [fate in Fate]: readonly [string, string] } = {
  sent: SENT,
  saved: SENT,
  used: [
    '✅ Used in a newsletter',
    "Another device has used this photo in a newsletter — it won't be reused",
  ],
  scheduled: ['⏳ Newsletter scheduled', 'It goes out by itself, at its time'],
  'called off': ['📰 Newsletter called off', 'It has reached nobody — its draft waits in Newsletter'],
};

function newsletterAction(moment: Moment): Html {
  const { id, newsletterExclude } = moment;
  const fate = fateOfMoment(moment);
  if (fate) return html`<span title="${USED[fate][1]}">${USED[fate][0]}</span>`;
  if (!wordsOf(moment))
    return act(
      'addContext',
      id,
      '+ caption for newsletter',
      'Add a caption — then it can go in the newsletter',
    );
  if (newsletterExclude)
    return act(
      'toggleNewsletterReady',
      id,
      '🚫 Not in newsletter',
      'Currently NOT in the newsletter — tap to include it',
    );
  return act(
    'toggleNewsletterReady',
    id,
    '📬 In newsletter',
    'In the next newsletter — tap to leave it out',
    'is',
  );
}

function act(action: string, id: string, label: string, hint = '', className = ''): Html {
  return html`<button class="${className}" data-do="${action}" data-id="${id}" title="${hint}">
    ${label}
  </button>`;
}
