// The window in which a parent signs in to the export's page. It limits where that window may go, catches every download
// before it begins and hands the parts of the export to the run, and fetches them for it with the same sign-in. It never
// sees what a parent types, and reads nothing of the page but through the autopilot's fixed scripts.

import type { RefusedDestination, SnapClick, WindowNews } from '../../../shared/bridge/snap-window';
import type { Failure } from '../../../shared/result';
import type { SiteWindow, SiteWindowOptions } from '../../../shell/index';
import type { Host } from '../../core/host';
import type { DownloadWindow } from '../tools/engine';
import type { Env } from '../tools/environment';
import { _srNoUrl } from '../tools/links';
import { isBusy } from '../stream/resting';
import { createAutopilot } from './autopilot';
import { createClickLog } from './click-log';
import { destinationsOf, hostOf } from './destinations';
import { guarded, type CaughtDownload, type WindowEngine } from './engine-side';
import { openPart } from './part-request';
import { readPressRate } from './press-rate';
import { deleteSignIn, folderOf, partitionFor, partitionInMemory } from './sign-ins';

export interface SnapWindowOptions extends Pick<Host, 'settings' | 'now' | 'log'> {
  openSiteWindow(options: SiteWindowOptions): Promise<SiteWindow>;
  /** Holds the sign-ins that outlive the app, a folder each. */
  partitionsDir: string;
  engine: WindowEngine;
  emit: (news: WindowNews) => void;
  env?: Env;
}

export interface SnapWindow extends DownloadWindow {
  /** Opens the window for a run, or brings the open one forward, whichever run that serves. */
  open(runId?: string, persist?: boolean): Promise<Opened | Failure>;
  /** `end` also deletes the sign-in. */
  close(options?: { end?: boolean }): Promise<void>;
  /** A run that has ended by itself needs neither window nor sign-in. */
  runEnded(runId: string, state: string): Promise<void>;
  /** Closes the window of a run and deletes its sign-in. False when none of it was on the disk. */
  endSignIn(runId: string): Promise<boolean>;
  /** The same for any run, also one of an earlier start. */
  forgetPartition(runId: string): Promise<boolean>;
}

export type Opened = { ok: true; runId: string | null } & (
  | { partition: string; persistent: boolean; reused?: undefined }
  | { reused: true }
);

type SiteDownload = Parameters<SiteWindowOptions['onDownload']>[0];
type Bare<News> = News extends unknown ? Omit<News, 'runId' | 'window'> : never;

const TITLE = 'Snapchat — download your Memories';
const ADDRESS_SHOWN = 60;

export function createSnapWindow(options: SnapWindowOptions): SnapWindow {
  const { engine, partitionsDir, now } = options;
  const { PAGE_HOST, START_URL, navAllowed, isStorage, classify } = destinationsOf(options.settings.snapchat);
  const clickLog = createClickLog(now);
  let runId: string | null = null;
  let partition: string | null = null;
  let persistent = false;
  /** Also while the window still opens. */
  let isOpen = false;
  let opening: Promise<unknown> = Promise.resolve();
  let shown: SiteWindow | null = null;
  /** The latest window of the run: parts are fetched with its sign-in also once it has closed. */
  let site: SiteWindow | null = null;

  const log = (line: string): void => options.log('snap-window', _srNoUrl(line));
  const tell = (news: Bare<WindowNews>): void =>
    void guarded(() => options.emit({ ...news, runId, window: snapWindow.status() } as WindowNews));
  const autopilot = createAutopilot({
    engine,
    pageHost: PAGE_HOST,
    startUrl: START_URL,
    isStorage,
    rate: readPressRate(options.env ?? process.env),
    now,
    log,
    tell: () => tell({ type: 'auto', auto: autopilot.autoStatus() }),
    page: () => shown,
  });

  /** A frame may go anywhere: checks that belong to signing in live in frames, and their downloads are caught as well. */
  function allowNavigation(url: string, kind: RefusedDestination, topFrame: boolean): boolean {
    if (navAllowed(url)) return true;
    if (topFrame) refuseHost(kind, url);
    else log(`snap-window: sub-frame on an off-list host: ${hostOf(url) ?? '?'}`);
    return !topFrame;
  }

  function refuseHost(kind: RefusedDestination, url: string): void {
    // What stands behind a question mark may be a secret.
    const host = hostOf(url) ?? url.replace(/[?#].*/s, '').slice(0, ADDRESS_SHOWN);
    log(`snap-window: refused ${kind} to an off-list host: ${host}`);
    clickLog.addBlocked(host, kind);
    tell({ type: 'blocked-host', host, kind });
  }

  function onDownload({ url, chain, name: proposed, mime, total }: SiteDownload): void {
    const name = proposed || 'part.zip';
    const click = clickLog.add({ name, total });
    const kind = classify({ name, mime, url });
    if (!kind || !runId) {
      Object.assign(click, { st: 'refused', reason: kind ? 'no-run' : 'not-a-part' });
      log(`snap-window: cancelled a download that is not an export part: ${name}`);
    } else if (kind === 'stub') {
      return linkExpired(click);
    } else {
      const answer = take(runId, { name, url, total, n: click.n, chain });
      if (answer.ok) {
        Object.assign(click, { part: answer.num, label: answer.label, st: answer.verdict });
        autopilot.caught(name);
      } else Object.assign(click, { st: 'error', reason: _srNoUrl(answer.error || 'not-queued') });
    }
    tell({ type: 'click', click: { ...click } });
  }

  function take(run: string, download: CaughtDownload): ReturnType<WindowEngine['click']> {
    try {
      return engine.click(run, download);
    } catch (error) {
      return { ok: false, error: error instanceof Error ? error.message : String(error) };
    }
  }

  function linkExpired(click: SnapClick, more?: { status: number }): void {
    const reason = 'expired-link';
    if (autopilot.refused()) {
      Object.assign(click, { st: 'error', reason });
      return tell({ type: 'click', click: { ...click } });
    }
    Object.assign(click, { st: 'needs-click', reason });
    snapWindow.show();
    tell({ type: 'needs-click', n: click.n, name: click.name, reason, ...more });
  }

  function onClosed(): void {
    if (!isOpen) return;
    isOpen = false;
    shown = null;
    if (!persistent) site?.forgetSignIn();
    autopilot.closed();
    guarded(() => runId && engine.windowClosed(runId));
    tell({ type: 'closed' });
  }

  const snapWindow: SnapWindow = {
    get runId() {
      return runId;
    },
    autoActive: autopilot.autoActive,
    autoStatus: autopilot.autoStatus,
    autoKick: autopilot.autoKick,
    // The browser never saves a part.
    inFlightPaths: () => [],

    async open(wanted, persist = true) {
      if (isOpen) {
        snapWindow.show();
        return { ok: true, runId, reused: true };
      }
      if (!wanted) return { ok: false, error: 'no run' };
      isOpen = true;
      const before = site;
      if (wanted !== runId) clickLog.clear();
      const onDisk = persist ? partitionFor(wanted) : null;
      if (wanted !== runId || !partition || persistent !== (onDisk !== null)) {
        site = null;
        runId = wanted;
        partition = onDisk ?? partitionInMemory();
        persistent = onDisk !== null;
      }
      const opened = { ok: true, runId, partition, persistent } as const;
      try {
        const window = (async () => {
          // Two browsers can't share a folder.
          await before?.close();
          return options.openSiteWindow({
            storageDir: folderOf(partitionsDir, opened.partition),
            width: 1000,
            height: 800,
            title: TITLE,
            url: START_URL,
            allowNavigation,
            onDownload,
            onTopResponse(url, status) {
              if (status < 400) return;
              if (!isStorage(url)) {
                if (isBusy(status) && hostOf(url) === PAGE_HOST) autopilot.pageFailed(url);
                return;
              }
              const label = isBusy(status) ? autopilot.pressed() : null;
              // The link holds: the run asks for it until the storage hands the part out.
              if (label) onDownload({ url, chain: [url], name: label, mime: 'application/zip', total: 0 });
              else linkExpired(clickLog.add({ name: 'link' }), { status });
              autopilot.loadList();
            },
            onLoad: autopilot.moved,
            onClosed,
          });
        })();
        opening = window;
        site = await window;
      } catch (error) {
        log(`snap-window: did not open: ${String(error)}`);
        onClosed();
        return { ok: false, error: 'The Snapchat window didn’t open. Try again in a moment.' };
      }
      if (!isOpen) return opened;
      shown = site;
      autopilot.opened(wanted);
      tell({ type: 'opened' });
      return opened;
    },

    async close({ end = false } = {}) {
      await opening.catch(() => undefined);
      await shown?.close();
      if (end && runId) await snapWindow.endSignIn(runId);
    },

    status: () => ({
      open: isOpen,
      runId,
      partition,
      persistent,
      ...clickLog.status(),
      auto: autopilot.autoStatus(),
    }),
    show: () => void guarded(() => shown?.show()),

    async runEnded(run, state) {
      if (run === runId && (state === 'done' || state === 'held')) await snapWindow.close({ end: true });
    },

    async endSignIn(run) {
      if (run !== runId || !partition) return false;
      await site?.close();
      site?.forgetSignIn();
      return deleteSignIn(partitionsDir, partition, log);
    },

    async forgetPartition(run) {
      const onDisk = partitionFor(run);
      if (!onDisk) return false;
      if (run !== runId || !persistent) return deleteSignIn(partitionsDir, onDisk, log);
      await snapWindow.close();
      return snapWindow.endSignIn(run);
    },

    openPart: (url, how) => openPart(site, url, how),
  };
  return snapWindow;
}
