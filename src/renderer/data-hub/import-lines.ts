// What an import says while it runs and how it went. Each line ends in something that a parent can do, or needn't.

import type { ImportProgress, IngestResult, UnreadLists } from '../../shared/bridge/import-data';
import { grouped } from '../../shared/counts';
import { html, type Html } from '../core/markup';
import { HOST } from '../core/state';
import { _folderIsLocalOnly } from '../sharing/folders';
import { keepsArchive } from '../sharing/stays-here';
import type { PendingImport } from './import-box';
import { isUnsent, mayGo } from './send-sheet';
import { counted, ending, joined, nameOf, now, pluralOf, progressBar } from './words';

/** What the host brought in, until the disk has its moments too. */
export interface Landed {
  answer: Exclude<IngestResult, { partial?: undefined; ok: false }>;
  /** Moments of earlier imports that got their words now, and those that got their dates. */
  captions: number;
  dates: number;
}

type Where = Pick<PendingImport, 'folderId' | 'folderName'>;

const LONG = 'large exports can take a few minutes — you can leave this running.';

/** Null for what changes nothing on the screen. */
export function progressLine(progress: ImportProgress): Html | null {
  switch (progress.phase) {
    case 'unzip': {
      const { part, parts = 1 } = progress;
      return now(`📦 Unzipping ${parts > 1 ? `part ${part} of ${parts}` : 'your file'}… ${LONG}`);
    }
    case 'scan':
      return now('🔎 Looking through it for your photos & videos…');
    case 'copy':
      return copied(progress);
    case 'done':
      return now('Almost done — filing them onto your timeline…');
    default:
      return null;
  }
}

/** Not read out at each step: the bar tells who asks. */
function copied({ done, total, skipped }: Extract<ImportProgress, { done: number }>): Html {
  const part = total ? Math.round((done / total) * 100) : 0;
  const far = `${grouped(done)} of ${grouped(total)}`;
  return html`<p class="now">
      📥 Bringing them in… ${far}${skipped > 0 && ` · skipped ${grouped(skipped)} already saved`}
    </p>
    ${progressBar('Photos and videos brought in', part, { far })}`;
}

export function failedLine(error: string | undefined): Html {
  return html`<p class="bad" role="status">Import didn’t finish: ${ending(error)}</p>`;
}

export function noFolderLine(): Html {
  return html`<p class="bad" role="status">
    Couldn’t make the folder for it — this computer may be out of room. Free up some space, then try again.
  </p>`;
}

export function unsavedLine(): Html {
  return html`<p role="status">
    <span class="bad">Couldn’t save your timeline</span> — this computer may be out of room. What came in is
    on this computer, but it won’t stay on your timeline if Kinhaven closes now. Free up some space, then
    press Try again.
  </p>`;
}

export function nothingLine({ answer }: Landed): Html {
  if (answer.failed) return html`${failures(answer)}${notes(answer)}`;
  return html`<p role="status">
      <span class="bad">We couldn’t find any photos or videos in there.</span> If this is a Snapchat download,
      check you ticked <b>“Export your Memories”</b> — without it the file holds only your history, not the
      pictures. If it’s a folder of <b>.zip</b> parts, make sure every part finished downloading, then try
      again.
    </p>
    ${notes(answer)}`;
}

/** How many of the files are in the archive since earlier. */
export function alreadyThere({ skipped, deleted = 0 }: Landed['answer']): number {
  return skipped - deleted;
}

export function partialLine({ answer, captions, dates }: Landed, { folderName }: Where): Html {
  const { added } = answer;
  const skipped = alreadyThere(answer);
  const kept = [
    added > 0 && html`<b>${grouped(added)}</b> brought in to <b>📁 ${folderName}</b>`,
    skipped > 0 && alreadySaved(skipped),
    captions > 0 && filledIn(captions, 'caption'),
    dates > 0 && filledIn(dates, 'date'),
  ];
  const error = (!answer.ok && answer.error) || 'The import stopped part-way.';
  return html`<p role="status">
      ${kept.some(Boolean) && html`✅ ${joined(kept)}.`} <span class="bad">${error}</span>
    </p>
    ${failures(answer)}${notes(answer)}`;
}

export function allThereLine({ answer, captions, dates }: Landed): Html {
  const there = alreadyThere(answer);
  return html`${
    there > 0 &&
    html`<p class="now" role="status">
      ✅ <b>${grouped(there)}</b> of these are already in your archive — nothing was copied twice.
    </p>`
  }
  ${captions > 0 && fromThisExport(captions, 'caption')} ${dates > 0 && fromThisExport(dates, 'date')}
  ${failures(answer)}${notes(answer)}${nextPart(answer)}`;
}

export function successLine({ answer, captions, dates }: Landed, where: Where): Html {
  const { added, captionsRead } = answer;
  const skipped = alreadyThere(answer);
  const { folderId, folderName } = where;
  const accessories = answer.ok ? answer.accessories : 0;
  const runId = runOf(answer);
  const extras = joined([
    html`<b>${grouped(added)}</b> brought in`,
    skipped > 0 && alreadySaved(skipped),
    captions > 0 && filledIn(captions, 'caption'),
    dates > 0 && filledIn(dates, 'date'),
    accessories > 0 && html`${counted(accessories, 'caption image')} kept with their photos`,
    captionsRead > 0 && html`${counted(captionsRead, 'caption')} read from them`,
  ]);
  return html`<div class="result">
    <div>
      <p class="now" role="status">
        ✅ ${extras}. They’re in
        <b>📁 ${folderName}</b>${!answer.undated && ', dated by when they were taken'}.
      </p>
      ${failures(answer)}${notes(answer)}${nextPart(answer)}
      <button
        class="button ${!partsLeft(answer).length && 'gold'}"
        data-do="switchView"
        data-view="folder-${folderId}"
      >
        Open folder →
      </button>
      ${_folderIsLocalOnly(folderId) && reachLine(folderId, runId)}
    </div>
    ${runId && html`<section data-ic-run="${runId}" data-key="${runId}" data-live></section>`}
  </div>`;
}

/** The run by which a parent can send the import to the family. */
export function runOf({ cloud }: Landed['answer']): string | undefined {
  return cloud && 'runId' in cloud ? cloud.runId : undefined;
}

/** The export's other ZIPs that lie beside this one and haven't come in. */
export function partsLeft(answer: Landed['answer']): readonly string[] {
  return (answer.ok && answer.partsLeft) || [];
}

/** Whoever thinks that all is here may delete the rest. */
function nextPart(answer: Landed['answer']): Html | false {
  const left = partsLeft(answer);
  const names = left.map(nameOf).join(', ');
  return (
    left.length > 0 &&
    html`<p>
        ${counted(left.length, 'part')} of this export ${left.length === 1 ? 'is' : 'are'} still to come:
        ${names}.
      </p>
      <button class="button gold" data-do="bringInNextPart">📥 Bring in the next part</button>`
  );
}

/** What an export's own lists told that the import couldn't use; blank when there is nothing. */
export function _unreadLine(unread: UnreadLists | undefined): Html | '' {
  if (!unread?.any) return '';
  const { unmatchedEntries, unmatchedSample, unparseable, htmlOnly, isPart } = unread;
  const [sample] = unmatchedSample;
  const [first] = unparseable;
  const parts = [
    unmatchedEntries > 0 &&
      html`<b>${grouped(unmatchedEntries)}</b> ${unmatchedEntries === 1 ? 'entry' : 'entries'} in the export’s
        own list matched no file in it${sample && ` (e.g. “${sample.slice(0, 60)}”)`} — usually something the
        app never actually included in the download${isPart && ', or what comes in another part of it'}`,
    first &&
      html`${unparseable.length === 1 ? 'one index file' : `${grouped(unparseable.length)} index files`}
      couldn’t be read (${first.rel}${unparseable.length > 1 && ', …'}), so those dates came from the files
      themselves`,
    htmlOnly.length > 0 &&
      html`this export was downloaded in <b>HTML format</b> — request it again choosing <b>JSON</b>, import
        that, and the original dates & captions will fill in (nothing already imported is doubled up)`,
  ];
  if (!parts.some(Boolean)) return '';
  return html`<p><b>What we couldn’t read:</b> ${joined(parts)}.</p>`;
}

export function _captionsUnreadLine(count: number): Html | '' {
  if (!count) return '';
  const kept = count === 1 ? 'image is kept beside its photo' : 'images are kept beside their photos';
  const next =
    HOST === 'Mac'
      ? ', and Kinhaven will try again the next time it opens.'
      : '. Kinhaven can read words in pictures on a Mac only.';
  return html`<p>
    <b>${grouped(count)}</b> <span class="bad">${pluralOf(count, 'caption')} couldn’t be read</span> — the
    caption ${kept}${next}
  </p>`;
}

function failures(answer: Landed['answer']): Html {
  const { failed } = answer;
  return html`${
    failed > 0 &&
    html`<p>
      <b>${grouped(failed)}</b> <span class="bad">couldn’t be copied</span> — they were left where they are,
      nothing was lost.
    </p>`
  }
  ${
    answer.ok &&
    answer.capped &&
    html`<p>
      <span class="bad">That’s as many as we can take in one go</span> — run it again on the rest of the
      folder and it will carry on.
    </p>`
  }`;
}

function notes(answer: Landed['answer']): Html {
  return html`${undatedLine(answer)}${deletedLine(answer.deleted)}${answer.ok && missingPartsLine(answer.partsMissing)}${
    answer.ok && leftOutLine(answer.leftOut)
  }${_captionsUnreadLine(answer.captionsUnread)}${answer.ok && _unreadLine(answer.unread)}${
    answer.indexLost &&
    html`<p>
      One thing to know: the memory of earlier imports couldn’t be read this time (a fresh one has been
      started), so nothing was skipped as already-saved — re-running an old export may create doubles.
    </p>`
  }`;
}

/** Whether another part of the export may tell when its photos were taken. */
function mayBeDated(answer: Landed['answer']): boolean {
  // Lists that are web pages tell nothing in any part, and a line of their own says what to do.
  const isHtml = answer.ok && !!answer.unread?.htmlOnly.length;
  return !!answer.undated?.mayCome && !isHtml;
}

/** Their dates may only be where they came from, and a parent who thinks that they are here would delete them there. */
function undatedLine(answer: Landed['answer']): Html | undefined {
  if (!answer.undated) return undefined;
  const { count } = answer.undated;
  const mayCome = mayBeDated(answer);
  const isToSend = !!runOf(answer);
  return html`<p>
    <b>${grouped(count)}</b> <span class="bad">came without a date</span> that Kinhaven can read, so
    ${count === 1 ? 'it stands' : 'they stand'} under the day of the file.
    ${
      mayCome &&
      html`If this export has another part, that may tell it:
      ${
        isToSend
          ? 'bring in all of them before you send any, because your phones keep the day and the words that they get.'
          : 'bring in all of them.'
      }`
    }
    Keep the originals${mayCome && ` until ${count === 1 ? 'it has its date' : 'they have their dates'}`}.
  </p>`;
}

/** Whoever never downloaded one would delete its photos with their account there. */
function missingPartsLine(parts: readonly number[] = []): Html | false {
  return (
    parts.length > 0 &&
    html`<p>
      ${
        parts.length === 1
          ? html`<b>Part ${parts[0]}</b> of this export isn’t here. If you haven’t brought it in before,
              download it too.`
          : html`<b>Parts ${parts.join(', ')}</b> of this export aren’t here. If you haven’t brought them in
              before, download them too.`
      }
    </p>`
  );
}

function deletedLine(count = 0): Html | false {
  return (
    count > 0 &&
    html`<p>
      <b>${grouped(count)}</b>
      ${
        count === 1
          ? 'was deleted from your archive before, so it stayed out. To have it back, add it'
          : 'were deleted from your archive before, so they stayed out. To have one back, add it'
      }
      with <b>+ Capture a moment</b>.
    </p>`
  );
}

/** A parent who thinks that they are here too may delete them. */
function leftOutLine(leftOut: { count: number; kinds: readonly string[] } | undefined): Html | undefined {
  return (
    leftOut &&
    html`<p>
      ${counted(leftOut.count, 'file')} stayed behind: Kinhaven can’t take photos and videos that end in
      ${leftOut.kinds.join(', ')}.
    </p>`
  );
}

function alreadySaved(count: number): Html {
  return html`<b>${grouped(count)}</b> already saved (skipped)`;
}

function filledIn(count: number, noun: string): Html {
  return html`${counted(count, noun)} filled in on earlier imports`;
}

function fromThisExport(count: number, noun: string): Html {
  return html`<p>${counted(count, noun)} ${count === 1 ? 'was' : 'were'} filled in from this export.</p>`;
}

/** The dialog that lets the phones have the folder changes the line under this id. */
function reachLine(folderId: string, runId: string | undefined): Html {
  if (keepsArchive() && runId && mayGo(folderId))
    return html`<p id="impReachLine" class="quiet" data-unsent="${runId}" ${!isUnsent(runId) && 'hidden'}>
      💻 They’re on this computer — nothing has been uploaded yet.
    </p>`;
  if (keepsArchive())
    return html`<p id="impReachLine" class="quiet">
      💻 They stay on this computer only — nothing has been uploaded, and they won’t appear on your phones.
    </p>`;
  return html`<p id="impReachLine" class="quiet">
    💻 They stay on this computer — nothing has been uploaded.
    <button class="link" data-do="openFolderReachModal" data-folder="${folderId}">
      📱 Make viewable on phones…
    </button>
  </p>`;
}
