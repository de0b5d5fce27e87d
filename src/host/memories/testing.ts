// A run engine on a folder of its own, for tests.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { defaultSettings } from '../../shared/settings';
import { createEngine, type DownloadWindow, type Engine, type EngineOptions } from './tools/engine';
import { newRunId } from './tools/journal';
import { newRun } from './new-run';
import type { SnapItem, SnapRun, StreamPart } from './tools/records';
import { StreamError } from './tools/stream-error';
import { NO_WINDOW } from './window/no-window';

export interface TestEngine extends Engine {
  /** What went into the error log. */
  logged: string[];
  remove(): void;
}

export function testEngine(options: Partial<EngineOptions> = {}): TestEngine {
  const dataDir = options.dataDir ?? mkdtempSync(join(tmpdir(), 'kh-memories-'));
  const logged: string[] = [];
  const engine = createEngine({
    dataDir,
    platform: 'linux',
    settings: defaultSettings,
    now: () => Date.UTC(2025, 0, 31),
    log: (_, message) => void logged.push(String(message)),
    emit: () => true,
    snapWindow: () => null,
    env: {},
    ...options,
  });
  return { ...engine, logged, remove: () => rmSync(dataDir, { recursive: true, force: true }) };
}

/** A download window in which nothing happens. */
export function aWindow(more: Partial<DownloadWindow> = {}): DownloadWindow {
  return {
    runId: null,
    autoActive: () => false,
    autoStatus: () => NO_WINDOW.auto,
    autoKick: () => undefined,
    status: () => NO_WINDOW,
    show: () => undefined,
    inFlightPaths: () => [],
    openPart: () => Promise.reject(new StreamError('NO_SESSION', 'no Snapchat session')),
    ...more,
  };
}

export function aRun(more: Partial<SnapRun> = {}): SnapRun {
  const folder = { id: 'snapchat-1', name: 'Snapchat' };
  return newRun({ _srLoadAll: () => [] }, newRunId(Date.UTC(2025, 0, 31)), 0, { folder, ...more });
}

/** A run that the window serves. */
export function aWindowRun(more: Partial<SnapRun> = {}): SnapRun {
  return aRun({
    source: 'window',
    mode: 'stream',
    rows: null,
    windowOpen: true,
    state: 'awaiting-parts',
    ...more,
  });
}

export function aPart(pt: number, more: Partial<StreamPart> = {}): StreamPart {
  const num = pt + 1;
  return {
    pt,
    kind: 'stream',
    path: null,
    label: num > 1 ? `mydata~17-${num}.zip` : 'mydata~17.zip',
    num,
    st: 'queued',
    total: 0,
    received: 0,
    clicks: 1,
    ...more,
  };
}

export function anItem(i: number, more: Partial<SnapItem> = {}): SnapItem {
  const snapId = `00000000-0000-4000-8000-${String(i).padStart(12, '0')}`;
  const name = `memories/2024-03-01_${snapId}-main.jpg`;
  return {
    i,
    key: `0:${name}`,
    pt: 0,
    name,
    size: 1000,
    snapId,
    fileDate: '2024-03-01',
    type: 'image',
    kind: 'photo',
    ext: 'jpg',
    ov: null,
    st: 'queued',
    reason: null,
    tiers: {},
    id: null,
    ...more,
  };
}
