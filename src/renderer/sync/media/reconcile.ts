// Keeps the relay's stamps on the family's media in step with the rule: what was hidden here closes there first, then what
// was shown opens. Once nothing is left to stamp, the relay is told to close whatever carries no stamp.

import type { PublishEntry } from '../../../shared/bridge/relay-media';
import { mediaBaseId, type MediaEntry, type MediaVisibility } from '../../../shared/media-objects';
import { inSlices } from '../../core/breath';
import { saveConfig, state } from '../../core/state';
import { _sync } from '../../core/sync-state';
import { markOf } from '../../core/text-mark';
import { heldMoment } from '../../sharing/about';
import { isAuthor } from '../../sharing/author';
import { isLacking } from '../../sharing/lacking';
import { _mediaVisResolverDesk, _mvisDecl, isMomentOpen, type VisibilityRule } from './visibility';

export interface VisibilityReport {
  /** Milliseconds. */
  at: number;
  listed: number;
  /** Moments and letters. */
  toPrivate: number;
  toShared: number;
  /** Objects that the other parent should see and can't. */
  toReveal: number;
  /** Objects, as the relay counts them. */
  restamped: number;
  refused: number;
  posts: number;
  /** Work is left for the next pass. */
  more: boolean;
  ratchet: boolean;
  err: string;
}

/** How often the relay is looked at while there is no news. */
const MVISD_EVERY_MS = 600_000;
const MVISD_BATCH = 40;
const MVISD_MAX_POSTS = 10;
/** A whole folder is hidden or shown in one pass. */
const MVISD_MAX_POSTS_FLIP = 60;

let _mvisDSig = '';
let _mvisDAt = 0;
let _mvisDBusy = false;
let _mvisDMore = false;
/** Writes that landed with a stamp that no longer held, and how many of them a pass has seen to. */
let lateWrites = 0;
let lateWritesSeen = 0;

/** One pass; null when there is nothing to look at. */
export async function _mediaVisReconcileDesk(force = false): Promise<VisibilityReport | null> {
  if (!_sync.relay.paired || !isAuthor() || _mvisDBusy) return null;
  _mvisDBusy = true;
  try {
    return await reconcile(force);
  } finally {
    _mvisDBusy = false;
  }
}

async function reconcile(force: boolean): Promise<VisibilityReport | null> {
  const rule = _mediaVisResolverDesk();
  const now = Date.now();
  const signature = signatureOf(await toStamp(rule));
  const isOwed = _mvisDMore || lateWrites > lateWritesSeen || signature !== _mvisDSig;
  if (!force && !isOwed && Math.abs(now - _mvisDAt) < MVISD_EVERY_MS) return null;

  const report: VisibilityReport = {
    at: now,
    listed: 0,
    toPrivate: 0,
    toShared: 0,
    toReveal: 0,
    restamped: 0,
    refused: 0,
    posts: 0,
    more: false,
    ratchet: false,
    err: '',
  };
  try {
    const late = lateWrites;
    const entries = await listStamped(report);
    if (!entries) return report;
    const isFlip = signature !== _mvisDSig;
    const jobs = await jobsOf(entries, rule, report);
    await restamp(jobs, rule, isFlip ? MVISD_MAX_POSTS_FLIP : MVISD_MAX_POSTS, report);
    if (!jobs.length && !state.config.mvisRatchet) await closeUnstamped(report);
    _mvisDMore = report.more;
    if (!report.more) {
      _mvisDSig = signature;
      _mvisDAt = Date.now();
      lateWritesSeen = late;
    }
  } catch {
    report.err = 'threw';
    _mvisDMore = true;
  }
  return report;
}

/**
 * To call once objects have landed: a clip is on its way for minutes, and its folder may have been hidden meanwhile. The
 * next pass then looks at the relay again.
 */
export function checkStamps(written: readonly Pick<PublishEntry, 'eventId' | 'priv'>[]): void {
  if (written.some(({ eventId, priv }) => _mvisDecl(eventId) !== priv)) lateWrites++;
}

/** Tells one set of ids from another, whatever their order. */
function signatureOf(ids: readonly string[]): string {
  return markOf(ids.toSorted().join(','));
}

/** What doesn't stay as it was sent: whatever is hidden, and what is shown of the imports that an archive computer sent closed. */
async function toStamp(rule: VisibilityRule): Promise<string[]> {
  const moments = await inSlices(state.events, (moment) => {
    const { id, source, _photoRef, _videoRef } = moment;
    if (!isMomentOpen(moment)) return id;
    return source === 'import' && (_photoRef || _videoRef) ? `${id} shown` : [];
  });
  const letters = Object.keys(state.lettersCards?.items ?? {});
  return [...moments, ...letters.filter((id) => rule(id) === 'private')];
}

/** Null when the relay can't be listed, or doesn't know of stamps. */
async function listStamped(report: VisibilityReport): Promise<MediaEntry[] | null> {
  const listing = await kinhaven.relay.mediaList();
  if (!listing.ok) {
    report.err = 'list';
    return null;
  }
  const { items } = listing;
  report.listed = items?.length ?? 0;
  if (items && (!items.length || items.some(({ vis }) => vis !== undefined))) return items;
  report.err = 'old-relay';
  return null;
}

interface Job {
  ids: string[];
  isPrivate: boolean;
}

/** What to stamp anew, private first. A stamp goes to everything that the relay holds of an id. */
async function jobsOf(
  entries: readonly MediaEntry[],
  rule: VisibilityRule,
  report: VisibilityReport,
): Promise<Job[]> {
  const wrong = new Map<string, MediaVisibility>();
  await inSlices(entries, ({ eventId, role, vis }) => {
    // The other parent stamps what she sent herself.
    if (role && role !== 'admin' && role !== 'archive') return [];
    // Whoever stamped it knew more of it than this computer.
    const id = mediaBaseId(eventId);
    if (isLacking(id) || isLacking(heldMoment(id)?.folderId)) return [];
    const right = rule(eventId);
    if (vis !== right) wrong.set(id, right);
    const isClosed = vis === 'private' || (!vis && !!state.config.mvisRatchet);
    if (right === 'shared' && isClosed) report.toReveal++;
    return [];
  });
  const idsOf = (right: MediaVisibility) => [...wrong].filter(([, each]) => each === right).map(([id]) => id);
  const toPrivate = idsOf('private');
  const toShared = idsOf('shared');
  report.toPrivate = toPrivate.length;
  report.toShared = toShared.length;
  return [
    ...batches(toPrivate).map((ids) => ({ ids, isPrivate: true })),
    ...batches(toShared).map((ids) => ({ ids, isPrivate: false })),
  ];
}

function batches(ids: readonly string[]): string[][] {
  const count = Math.ceil(ids.length / MVISD_BATCH);
  return Array.from({ length: count }, (_, i) => ids.slice(i * MVISD_BATCH, (i + 1) * MVISD_BATCH));
}

async function restamp(
  jobs: readonly Job[],
  rule: VisibilityRule,
  most: number,
  report: VisibilityReport,
): Promise<void> {
  report.more = jobs.length > most;
  for (const { ids: found, isPrivate } of jobs.slice(0, most)) {
    // A parent may have hidden or shown some of them since.
    const ids = found.filter((id) => (rule(id) === 'private') === isPrivate);
    if (!ids.length) continue;
    const answer = await kinhaven.relay.mediaVis(ids, isPrivate);
    if (!answer.ok) {
      report.err = `vis:${answer.error || '?'}`;
      report.more = true;
      return;
    }
    report.posts++;
    report.restamped += answer.restamped ?? 0;
    report.refused += answer.refused ?? 0;
  }
}

/** Only after a pass that found every stamp right: what the other parent may see must not go dark. */
async function closeUnstamped(report: VisibilityReport): Promise<void> {
  const answer = await kinhaven.relay.mediaVisRatchet();
  if (!answer.ok) return;
  state.config.mvisRatchet = Date.now();
  report.ratchet = true;
  await saveConfig();
}
