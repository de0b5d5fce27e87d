// What a parent sees of one run. Drawn afresh from what the host tells, whenever it tells something.

import type { SnapSummary } from '../../shared/bridge/snap-run';
import type { SnapWindowStatus } from '../../shared/bridge/snap-window';
import { grouped } from '../../shared/counts';
import { html, type Html } from '../core/markup';
import { _snapFrame, signed, signedLine, type Button } from './layout';
import { _snapList } from './parts';
import { standingOf } from './standing';
import { heldLines, underWaySheet } from './under-way';
import { _snapGB, _snapN, canGoAgain, memories, notCome, SNAP_AWAKE } from './words';

export function _snapSheetHtml(
  run: SnapSummary,
  windowStatus: SnapWindowStatus | null,
  rate: number | null,
): Html {
  switch (run.state) {
    case 'done':
      return finishedSheet(run);
    case 'new':
      return foundSheet(run);
    default:
      return isLeft(run) ? finishedSheet(run) : underWaySheet(standingOf(run, windowStatus), rate);
  }
}

/** It rests for a part that nobody will fetch any more, and all that came is on the phones. */
function isLeft({ state, stands, counts }: SnapSummary): boolean {
  return state === 'needs-click' && (stands === 'ended' || stands === 'gone') && counts.media === 0;
}

/** A run that was left in the middle, and can go on. */
export function _snapResumeBanner(run: SnapSummary, windowStatus: SnapWindowStatus | null): Html | false {
  const { runId, state } = run;
  const isOpen = windowStatus?.runId === runId && windowStatus.open;
  const isUnfinished = state !== 'done' && state !== 'new' && state !== 'running' && !isOpen && !isLeft(run);
  return (
    isUnfinished &&
    html`<div data-key="unfinished">
      ${signed('⏯', html`<b>Your Snapchat import didn’t finish.</b> Nothing is lost or sent twice.`)}
    </div>`
  );
}

function finishedSheet(run: SnapSummary): Html {
  const { runId, state, stands, counts, sentKinds, dups, missing, ovMiss, capFail, held, source } = run;
  const kinds = [
    sentKinds.photos > 0 && _snapN(sentKinds.photos, 'photo'),
    sentKinds.videos > 0 && _snapN(sentKinds.videos, 'video'),
  ].filter(Boolean);
  const isThere = counts.sent > 0 || dups.already > 0;
  const lost = unread(run);
  const lacking = state === 'done' ? !!missing?.count && notInExport(missing.count) : notFetched(run);
  const rows = [
    signed(
      '☁️',
      html`<b>${memories(counts.sent)} sent</b>${kinds.length > 0 && ` (${kinds.join(' and ')})`}`,
    ),
    dups.already > 0 && signedLine(`✔︎ ${grouped(dups.already)} already there — not sent twice`),
    dups.repeats > 0 &&
      signedLine(`🔁 ${_snapN(dups.repeats, 'duplicate')} skipped (Snapchat listed them twice)`),
    lacking,
    ovMiss > 0 &&
      signedLine(
        `🖼 ${memories(ovMiss)} sent without ${ovMiss === 1 ? 'its' : 'their'} sticker or text layer`,
      ),
    capFail > 0 && signedLine(`🔤 ${_snapN(capFail, 'caption')} couldn’t be read — sent without the words`),
    ...heldLines(held).map(signedLine),
    lost && signed('✋', lost),
  ];
  const buttons: Button[] = [{ words: 'Close', does: 'snapDone', runId }];
  if (canGoAgain(run))
    buttons.unshift({ words: '▶︎ Continue with the held ones', does: 'snapContinue', runId });
  // A parent who said that this was every file may have been wrong.
  if (state !== 'done' && stands === 'ended')
    buttons.unshift({ words: 'Open Snapchat again', does: 'snapShowWindow', runId });
  let title = '✅ Done — your Snapchat memories are in your family’s cloud.';
  if (!isThere) title = '✋ Nothing went to your family’s cloud.';
  else if (state !== 'done' && lacking) title = '✋ Not all of your Snapchat memories came.';
  return html`<h3 class="end" data-key="title">${title}</h3>
    ${_snapFrame(
      [
        html`<ul>
          ${rows.flatMap((row) => (row ? html`<li>${row}</li>` : []))}
        </ul>`,
      ],
      html`${
        isThere &&
        signed(
          '📁',
          html`${counts.sent + dups.already === 1 ? 'It’s' : 'They’re'} in the <b>Snapchat</b> folder. Only
            you can see it for now — share it with the family from the folder, in Kinhaven on your phone.`,
        )
      }
      ${source === 'files' && html`<p>Your own files weren’t touched.</p>`}`,
      buttons,
    )}`;
}

function notInExport(count: number): Html {
  const [were, them] = count === 1 ? ['wasn’t', 'it'] : ['weren’t', 'them'];
  return signed(
    '❓',
    html`<b class="bad">${memories(count)} ${were} in Snapchat’s export.</b> Ask Snapchat for a new export to
      get ${them} — nothing is sent twice.`,
  );
}

/** Without the first part nobody knows how many there are. */
function notFetched(run: SnapSummary): Html | false {
  const { dates, queue = [] } = run;
  const count = notCome(run);
  const parts = queue.flatMap(({ n, st }) => (st === 'done' ? [] : [n]));
  if (dates ? !count : !parts.length) return false;
  const what = dates ? memories(count) : `${parts.length === 1 ? 'Part' : 'Parts'} ${_snapList(parts)}`;
  return signed(
    '❓',
    html`<b class="bad">${what} didn’t come.</b> Ask Snapchat for a new export to get
      ${(dates ? count : parts.length) === 1 ? 'it' : 'them'} — nothing is sent twice. Once it’s ready, press
      Close to begin with it.`,
  );
}

/** A download that broke off or held only an expired link: without a word its memories would be missed years later. */
function unread({ parts }: SnapSummary): Html | false {
  const names = parts
    .filter(({ kind, st }) => kind === 'zip' && (st === 'error' || st === 'needs-click'))
    .map(({ path }) => path?.split(/[\\/]/).at(-1) ?? '')
    .filter((name) => name.startsWith('mydata~'));
  return (
    names.length > 0 &&
    html`<span class="bad">${names.join(', ')} can’t be read</span> — download
      ${names.length === 1 ? 'it' : 'them'} from Snapchat again.`
  );
}

/** A parent's own files were looked through, and nothing was sent. */
function foundSheet(run: SnapSummary): Html {
  const { runId, parts, counts, bytes, dates, missing } = run;
  const lost = unread(run);
  const total = counts.queued + counts.media;
  // A folder counts only for what lies unpacked in it, and a link that has expired for nothing.
  const usable = parts.filter(({ st }) => !['error', 'empty', 'needs-click'].includes(st));
  const isFirstIn = usable.some(({ path }) => /mydata~\d+(?: \(\d+\))?\.zip$/i.test(path ?? ''));
  const lines = [
    html`<p class="now" role="status">
      👻 <b>Found ${memories(total)}</b> in ${_snapN(usable.length, 'part')} (${_snapGB(bytes.total)}).
    </p>`,
    lost && html`<p>${lost}</p>`,
    !dates &&
      isFirstIn &&
      html`<p>Snapchat’s list of dates isn’t in these files, so memories are dated by day only.</p>`,
    !dates &&
      !isFirstIn &&
      html`<p>
        <span class="bad">The first part isn’t there</span> — it has the dates. Add it if you have it; without
        it, memories are dated by day only.
      </p>`,
    !!missing?.count && notInFiles(missing.count),
    html`<p>
      ${total === 1 ? 'It goes' : 'They go'} to a <b>📁 Snapchat</b> folder in your family’s cloud that only
      you can see, until you share it.
    </p>`,
    html`<p>We only read your files — nothing is moved or deleted.</p>`,
    signedLine(`🔌 ${SNAP_AWAKE()}.`),
  ];
  return _snapFrame(lines, null, [
    { words: '☁️ Send them to your family', does: 'snapStart', rank: 'first', runId, isOff: !total },
    { words: 'Not now', does: 'snapDone', runId },
  ]);
}

function notInFiles(count: number): Html {
  const [are, them] = count === 1 ? ['isn’t', 'it'] : ['aren’t', 'them'];
  return html`<p>
    ${memories(count)} Snapchat listed ${are} in these files — ask Snapchat for a new export to get ${them}.
  </p>`;
}
