// From a month's moments to a draft.

import { counted } from '../../shared/counts';
import { MONTHS } from '../../shared/days';
import type { Moment } from '../../shared/document';
import { $, kidById, toast } from '../core/basics';
import { toDate } from '../core/dates';
import { ask } from '../core/forms/dialogs';
import { inboxAddress } from '../core/family/family-account';
import { fewAtOnce } from '../core/few-at-once';
import { call } from '../core/hooks';
import { html, render, update, type Html } from '../core/markup';
import { state } from '../core/state';
import { suggestAgain } from '../core/views';
import { fateOfMoment } from '../moments/newsletter';
import { isNewsletterReady } from '../moments/readiness';
import { _nlItems, itemOf, takeDraft, type DraftMeta } from './draft';
import { drawBody, emptyView } from './draft-view';
import { referralCode, shareUrl } from './referral-code';
import { pubLoadScheduled } from './scheduled';
import {
  _loadNLDraft,
  keepWhatIsWritten,
  monthsOfDrafts,
  readDrafts,
  restoredItems,
  settleDraft,
} from './saved-drafts';
import { keepsArchive } from '../sharing/stays-here';

const NONE = 'No captioned moments with photos that month yet';
const ALL_USED = 'What was ready that month is in a newsletter already';
/** Nobody has got it, and its draft waits under the child's name. */
const CALLED_OFF =
  'What was ready that month is in a newsletter that you called off — choose who it was for, and restore its draft';
const RESTORE =
  'You have a saved draft for this newsletter. Restore it?\n\n(Cancel = start fresh from your moments.)';

/** The latest "Generate": an earlier one that still reads photos gives way to it. */
let lastBuild = 0;

/** Who comes to the view begins anew; a redraw keeps what was chosen. */
export function setupNewsletter(isOpened = true): void {
  if (isOpened) drawFrame();
  else drawFrame(chosen('nlMonth'), chosen('nlKid'));
  // A scheduled issue may have gone out since.
  if ($('nlBody')?.querySelector('.nl-sheet')) drawBody();
  void pubLoadScheduled();
  // A draft may wait for a month whose moments have all been used since.
  const known = monthsOfDrafts().length;
  void readDrafts().then(() => {
    if (monthsOfDrafts().length > known) drawFrame(chosen('nlMonth'), chosen('nlKid'));
  });
}

export async function buildNewsletter(): Promise<void> {
  const build = ++lastBuild;
  const [y, m] = chosen('nlMonth').split('-').map(Number) as [number, number];
  const child = chosen('nlKid');
  if (!(await keepWhatIsWritten())) return;
  const moments = readyMoments(y, m, child);
  const kept = await _loadNLDraft(y, m, child);
  if (build !== lastBuild) return;
  const fates = ofMonth(y, m, child).map(fateOfMoment);
  const none = fates.includes('called off') ? CALLED_OFF : fates.some(Boolean) ? ALL_USED : NONE;
  if (!moments.length && !kept) {
    // The other parent may have used them since it was suggested.
    suggestAgain('newsletter');
    return toast(none);
  }

  const isRestored = kept ? await ask(RESTORE, 'OK', { isMild: true }) : false;
  if (isRestored === null || build !== lastBuild) return;
  const count = isRestored ? kept!.items.length : moments.length;
  call('leaveMessage');
  render(
    $('nlBody'),
    html`<p class="empty" role="status">
      <span class="spinner"></span> Laying out ${counted(count, 'moment')}...
    </p>`,
  );
  const meta: DraftMeta = {
    title: titleFor(child),
    month: MONTHS[m]!,
    year: y,
    qr: await codeFor(shareUrl()),
    code: referralCode(),
    y,
    m,
    commentTo: inboxAddress() ?? '',
    child,
  };
  const restored = isRestored ? await restoredItems(kept!) : null;
  const items = restored ?? (await fewAtOnce(readyMoments(y, m, child), itemOf));
  if (build !== lastBuild) return;
  if (items.length) {
    takeDraft(items, { ...meta, title: (restored && kept!.meta.title) || meta.title });
    settleDraft();
  } else {
    toast(none);
  }
  drawBody();
  suggestAgain('newsletter');
}

/** The moments of a month that wait for a newsletter, oldest first; `child` is an id or `all`. */
export function readyMoments(y: number, m: number, child: string): Moment[] {
  const at = ({ ts = '' }: Moment): number => toDate(ts).getTime();
  return ofMonth(y, m, child)
    .filter(isNewsletterReady)
    .toSorted((a, b) => at(a) - at(b));
}

function ofMonth(y: number, m: number, child: string): Moment[] {
  return state.events.filter(({ ts = '', kidId }) => {
    const at = toDate(ts);
    return at.getFullYear() === y && at.getMonth() === m && (child === 'all' || kidId === child);
  });
}

export function chosen(list: 'nlMonth' | 'nlKid'): string {
  return $<HTMLSelectElement>(list)?.value ?? '';
}

/** Blank when it can't be drawn: the page then goes without. */
export async function codeFor(address: string): Promise<string> {
  const answer = await kinhaven.qrMake(address).catch(() => null);
  return answer?.ok ? answer.dataUrl : '';
}

/**
 * The draft below stays as it is. Without a choice the whole family is chosen, and the newest month that has something for a
 * newsletter: on the first of January that is December.
 */
function drawFrame(month = '', child = ''): void {
  const all = months();
  const shown = (all.find(({ id }) => id === month) ?? all.find(({ isReady }) => isReady) ?? all[0])?.id;
  const option = ({ id, name }: { id: string; name?: string }, isChosen: boolean): Html =>
    html`<option value="${id}" ${isChosen && 'selected'}>${name}</option>`;
  update(
    $('view-newsletter'),
    html`<header class="head">
        <h1>Newsletter</h1>
        <div class="go">
          <select id="nlMonth" class="field" aria-label="Month">
            ${all.map((each) => option(each, each.id === shown))}
          </select>
          <select id="nlKid" class="field" aria-label="Child">
            ${[{ id: 'all', name: 'Whole family' }, ...state.family].map((each) => option(each, each.id === (child || 'all')))}
          </select>
          <button id="nlGo" class="button ${!_nlItems && 'gold'}" data-do="buildNewsletter">Generate</button>
        </div>
      </header>
      ${
        keepsArchive() &&
        html`<p class="nl-hint">
          💻 This computer keeps your family’s archive and can’t email a newsletter. What you lay out here can
          become a PDF.
        </p>`
      }
      <section id="nlJobs" class="card panel nl-jobs" data-live hidden></section>
      <div id="nlBody" data-live>${emptyView()}</div>`,
  );
}

/** Newest first; this month also while nothing is ready. */
function months(now = new Date()): { id: string; name: string; isReady: boolean }[] {
  const monthAt = (y: number, m: number): number => y * 12 + m;
  const found = new Map([[monthAt(now.getFullYear(), now.getMonth()), false]]);
  for (const moment of state.events) {
    const at = isNewsletterReady(moment) && toDate(moment.ts ?? '');
    if (at && at.getTime()) found.set(monthAt(at.getFullYear(), at.getMonth()), true);
  }
  for (const [y, m] of monthsOfDrafts()) found.set(monthAt(y, m), true);
  return [...found]
    .toSorted(([a], [b]) => b - a)
    .map(([month, isReady]) => {
      const [y, m] = [Math.floor(month / 12), month % 12];
      return { id: `${y}-${m}`, name: `${MONTHS[m]} ${y}`, isReady };
    });
}

function titleFor(child: string): string {
  if (child === 'all') return 'The Family';
  const name = kidById(child)?.name;
  return name ? `${name} News` : 'Family News';
}
