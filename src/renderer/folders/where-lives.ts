// "Where does it live?": the dialog that takes a folder's photos and videos off the family's cloud, or lets them up.

import { fmtBytes } from '../../shared/bytes';
import { grouped } from '../../shared/counts';
import type { Folder, Moment } from '../../shared/document';
import { $ } from '../core/basics';
import { openDialog, titled, type Dialog } from '../core/forms/dialogs';
import { call } from '../core/hooks';
import { html, render, type Html } from '../core/markup';
import { _photoFlag, _photoSrc } from '../core/outbox';
import { HOST, state } from '../core/state';
import { _clipWaiting } from '../moments/waiting-clip';
import { keepChange } from '../sharing/change';
import { isUnheardByPhones } from '../sharing/author';
import { _folderIsAdminOnly, _folderIsLocalOnly, folderById } from '../sharing/folders';
import { keepsArchive } from '../sharing/stays-here';
import { _setFolderReach } from './actions';
import { closeFolderManager } from './manager';
import { folderEvents } from './rules';
import { renderFolderView } from './view';

/** The host looks at no more files at a time. */
const FILES_AT_ONCE = 100_000;

interface Sizes {
  totalBytes: number;
  missingCount: number;
}

let open: Dialog | null = null;

export async function openFolderReachModal(folderId: string): Promise<void> {
  const folder = folderById(folderId);
  if (!folder) return;
  closeFolderReachModal();
  closeFolderManager();
  const dialog = openDialog(
    html`${titled(`${folder.name} — where does it live?`)}
      <div class="stack prose">${settledElsewhere(folderId) ?? html`<p class="quiet">Sizing it up…</p>`}</div>
      <div class="end"><button class="button" data-do="closeDialog">Close</button></div>`,
    { width: 500, onClose: () => (open = null) },
  );
  open = dialog;
  if (settledElsewhere(folderId)) return;
  const sizes = await sizeUp(_folderMediaPaths(folderId));
  if (open === dialog) render(dialog.card.querySelector('.stack'), choiceFor(folder, sizes));
}

export function closeFolderReachModal(): void {
  open?.close();
}

export async function confirmFolderReachFlip(folderId: string, reach: 'local' | 'cloud'): Promise<void> {
  _setFolderReach(folderId, reach);
  const shared = reach === 'cloud';
  const saving = keepChange('config', {
    say: shared ? 'Sharing to phones — uploads run in the background ✓' : 'Computer-only now ✓',
  });
  call('mediaReachChanged');
  const importLine = $('impReachLine');
  if (importLine)
    importLine.textContent = shared
      ? '📱 Sharing to phones — uploads run quietly in the background while the app is open.'
      : '💻 This folder stays on this computer — nothing is uploaded.';
  closeFolderReachModal();
  renderFolderView(folderId);
  await saving;
}

/** The files that must be on this disk before the cloud lets go of its copies: of an edited photo the untouched one. */
export function _folderMediaPaths(folderId: string): string[] {
  return folderEvents(folderId).flatMap((moment) => originalOf(moment) || []);
}

function originalOf({ video, photo, photoEdited, origPhoto }: Moment): string {
  return _photoSrc(video) || (photoEdited && _photoSrc(origPhoto)) || _photoSrc(photo);
}

/** What this computer may only tell. */
function settledElsewhere(folderId: string): Html | null {
  const local = _folderIsLocalOnly(folderId);
  if (keepsArchive()) {
    if (!local)
      return html`<p>
        This ${HOST} is the family’s archive — what phones can see is managed from your phone.
      </p>`;
    const sent = call('_icSentInto', folderId) ?? 0;
    return sent > 0
      ? html`<p>
          💻 This folder lives on this computer. <b>${grouped(sent)}</b> of its photos & videos were sent to
          your family — those are on your phones and use your family’s cloud storage; the rest stay here and
          use none of it. It’s part of this computer’s archive, so Back up everything copies all of it.
        </p>`
      : html`<p>
          💻 This folder is on this computer only — it isn’t on your phones and uses none of your family’s
          cloud storage. It’s part of this computer’s archive, so Back up everything copies it.
        </p>`;
  }
  if (state.config.isCoParent && !local)
    return html`<p>
      ☁️ This folder syncs to the family’s phones.<br />Making a folder computer-only is done by the family
      admin.
    </p>`;
  return null;
}

function choiceFor(folder: Folder, sizes: Sizes | null): Html {
  const moments = folderEvents(folder.id);
  // What only she sees goes up in small copies, whose size nobody knows yet.
  const isHers = _folderIsAdminOnly(folder.id);
  if (isHers && isUnheardByPhones())
    return html`<p>
        💻 What you add to this folder here stays on this ${HOST}: your phones get what only you see from
        another device of yours. If this ${HOST} is lost or fails, it’s gone unless you have a backup.
      </p>
      <p>Once the folder is open to both parents, your phones can show it too.</p>`;
  const bytes = (!isHers && sizes?.totalBytes) || 0;
  if (_folderIsLocalOnly(folder.id)) return sharing(folder.id, contents(moments, bytes), isHers);
  // Without a look at the disk, the cloud may hold the only copies.
  if (!sizes)
    return html`<p>
      Couldn’t check that its photos & videos are safely on this ${HOST}. Close this and try again in a
      moment.
    </p>`;
  const missing = sizes.missingCount + moments.filter(isStillComing).length;
  if (missing > 0)
    return html`<p>
      Not yet — <b>${grouped(missing)}</b> of its photos & videos ${missing === 1 ? 'isn’t' : 'aren’t'} safely
      on this ${HOST}. They’re still syncing home. Once they’ve finished, you can take this folder off the
      cloud without losing anything.
    </p>`;
  return html`<p>☁️ Right now this folder syncs to ${isHers ? 'your own' : 'the family’s'} phones.</p>
    ${isHers && fullQualityHere()}
    <p>
      ${
        isHers
          ? 'Make it computer-only and your phones will stop showing it.'
          : html`Make it computer-only and its full-quality photos & videos come off the cloud — this ${HOST}
            becomes the only full-quality copy, so if this ${HOST} is lost or fails, they’re gone. Phones will
            stop showing this folder.`
      }
      Small preview copies already in the cloud may remain, and photos that were added from a phone keep a
      cloud safety copy.
    </p>
    ${flip(folder.id, 'local', '💻 Keep it on this computer only')}`;
}

/** Whoever takes the cloud for a second copy keeps no backup. */
function fullQualityHere(): Html {
  return html`<p>
    🔒 This folder isn’t open to both parents, so the cloud gets small copies. The full-quality photos &
    videos stay on this ${HOST}: if it is lost or fails, they’re gone unless you have a backup.
  </p>`;
}

function sharing(folderId: string, contained: Html, isHers: boolean): Html {
  return html`<p>💻 Right now this folder stays on this computer. Phones can’t see what’s in it.</p>
    <p>
      Share it and ${contained} will upload to your family’s private cloud so phones can view them. That
      counts toward your Kinhaven storage, and a big folder can take a long while to finish — uploads keep
      going quietly in the background while the app is open.
    </p>
    ${isHers && fullQualityHere()}
    ${
      state.config.isCoParent &&
      html`<p>
        Videos aren’t sent from a second parent’s computer yet — photos will reach the phones, videos stay
        here for now.
      </p>`
    }
    ${flip(folderId, 'cloud', '📱 Share this folder to phones')}`;
}

function flip(folderId: string, reach: 'local' | 'cloud', label: string): Html {
  return html`<div>
    <button class="button" data-do="confirmFolderReachFlip" data-folder="${folderId}" data-reach="${reach}">
      ${label}
    </button>
  </div>`;
}

/** "3 photos and 1 video (about 12 MB)" */
function contents(moments: readonly Moment[], bytes: number): Html {
  const videos = moments.filter(({ video }) => _photoSrc(video)).length;
  const photos = moments.filter(originalOf).length - videos;
  const counts = [
    photos > 0 && html`<b>${grouped(photos)}</b> ${photos === 1 ? 'photo' : 'photos'}`,
    videos > 0 && html`<b>${grouped(videos)}</b> ${videos === 1 ? 'video' : 'videos'}`,
  ].filter((each) => each !== false);
  const [first, second] = counts;
  return html`${first ?? 'nothing yet'}${second && html` and ${second}`}${
    bytes > 0 && html` (about <b>${fmtBytes(bytes)}</b>)`
  }`;
}

/** Null when the host couldn't tell. */
async function sizeUp(paths: readonly string[]): Promise<Sizes | null> {
  const sum = { totalBytes: 0, missingCount: 0 };
  try {
    for (let from = 0; from === 0 || from < paths.length; from += FILES_AT_ONCE) {
      const answer = await kinhaven.media.statPaths(paths.slice(from, from + FILES_AT_ONCE));
      if (!answer.ok) return null;
      sum.totalBytes += answer.totalBytes;
      sum.missingCount += answer.missingCount;
    }
    return sum;
  } catch {
    return null;
  }
}

/** Its bytes are still on a phone or on the relay. Beside a clip the photo is only its still. */
function isStillComing(moment: Moment): boolean {
  const { photo, video } = moment;
  return _photoFlag(video || photo) || _clipWaiting(moment);
}
