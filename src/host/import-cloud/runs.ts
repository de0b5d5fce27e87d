// The imports that a parent may send to the family, sent or not, and what else in the app touches them: a new import, a
// photo that a parent moves or deletes.

import { randomBytes } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { HoldReason, ImportFolder } from '../../shared/bridge/import-cloud';
import { extensionOf, VIDEO_EXTS } from '../archive/media-types';
import type { Host } from '../core/host';
import type { ImportRuns } from '../relay/media/outbox';
import { createJournals } from '../runs/journal';
import { _icVideoVerdict } from '../runs/media-sizes';
import {
  apply,
  decode,
  encode,
  indexOf,
  isWaiting,
  landedKeys,
  type ImportRun,
  type KnownItem,
  type RunChange,
  type RunItem,
} from './run-record';

/** What an import brought in. */
export interface NewItem {
  /** Of its moment. */
  eventId: string;
  path: string;
  kind: 'photo' | 'video';
  takenAt: number | null;
  poster?: string | null;
}

/** A file that an earlier import had brought already, at its place in the archive. */
export interface EarlierItem {
  path: string;
  /** Null when no moment shows it. */
  eventId: string | null;
}

export interface ImportCloudRuns extends ImportRuns {
  /** Keeps an import, so that a parent can send it. Nothing goes before. Rejects when the disk refuses. */
  _icCreateFromIngest(
    folder: ImportFolder,
    items: readonly NewItem[],
    duplicates?: readonly EarlierItem[],
  ): Promise<string>;
  /** Null for an unknown run. */
  _icLoad(runId: unknown): ImportRun | null;
  _icLoadAll(): readonly ImportRun[];
  _icWrite(run: ImportRun, change: RunChange): void;
  _icCompact(run: ImportRun): void;
  /** Keeps items on this computer, with the reason. */
  _icHold(run: ImportRun, items: KnownItem | readonly KnownItem[], reason: HoldReason): void;
  /** Writes down which media of an item lie on the relay for nothing. */
  noteOrphans(run: ImportRun, item: KnownItem): void;
}

export function createImportRuns({
  dataDir,
  now,
  log,
}: Pick<Host, 'dataDir' | 'now' | 'log'>): ImportCloudRuns {
  const journals = createJournals<ImportRun, RunChange>({
    dir: join(dataDir, 'import-cloud'),
    isRunId: (id) => /^[\w-]{6,80}$/.test(id),
    decode,
    encode,
    apply,
  });

  function _icHold(run: ImportRun, items: KnownItem | readonly KnownItem[], reason: HoldReason): void {
    const i = [items].flat().map(({ id }) => run.at.get(id)!);
    if (i.length) journals.write(run, { i, p: { st: 'held', reason, heldAt: now() } });
  }

  function noteOrphans(run: ImportRun, item: KnownItem): void {
    const orphanTiers = landedKeys(item);
    if (orphanTiers.length) journals.write(run, { i: run.at.get(item.id)!, p: { orphanTiers } });
  }

  function _icWasSentAnywhere(momentId: string): string | undefined {
    return journals.loadAll().find(({ sent }) => sent.has(momentId))?.runId;
  }

  /** For a change that the disk may refuse: it counts all the same, and is written down with the next one. */
  function quietly(act: () => void): void {
    try {
      act();
    } catch (error) {
      log('import-cloud', error);
    }
  }

  /** Each run's item of a moment. */
  function itemsOf(momentId: string): { run: ImportRun; item: RunItem }[] {
    return journals.loadAll().flatMap((run) => {
      const item = run.items[run.at.get(momentId) ?? -1];
      return item ? [{ run, item }] : [];
    });
  }

  async function newItem({ eventId, path, kind, takenAt, poster }: NewItem): Promise<RunItem> {
    const { size, big, isTooBig } = await measured(path, kind);
    const item: RunItem = { id: eventId, path, kind, takenAt, tiers: {}, size, st: 'queued', reason: null };
    return { ...item, ...(poster && { poster }), ...big, ...(isTooBig && held('too-big')) };
  }

  async function earlierItem({ path, eventId }: EarlierItem): Promise<RunItem> {
    const kind = VIDEO_EXTS.has(extensionOf(path)) ? 'video' : 'photo';
    const { size, big, isTooBig } = await measured(path, kind);
    const reason = !eventId
      ? 'earlier-import-unmapped'
      : _icWasSentAnywhere(eventId)
        ? 'already-sent'
        : isTooBig && 'too-big';
    const item = { id: eventId || null, path, kind, takenAt: null, tiers: {}, dup: true, size } as const;
    return { ...item, ...big, ...(reason ? held(reason) : { st: 'queued', reason: null }) };
  }

  function held(reason: HoldReason) {
    return { st: 'held', reason, heldAt: now() } as const;
  }

  return {
    async _icCreateFromIngest({ id, name, minted }, fresh, duplicates = []) {
      const items: RunItem[] = [];
      for (const each of fresh) if (each.eventId) items.push(await newItem(each));
      // An export often holds a photo twice, and its moment must go once.
      const known = new Set<string | null>(items.map((item) => item.id));
      for (const each of duplicates) {
        if (each.eventId && known.has(each.eventId)) continue;
        known.add(each.eventId);
        items.push(await earlierItem(each));
      }
      const createdAt = now();
      const runId = `ic-${createdAt.toString(36)}-${randomBytes(4).toString('hex')}`;
      // The phones have the folder of an earlier import already, or get it with that one.
      const isKnown = journals.loadAll().some(({ folder }) => folder.id === id);
      journals.create({
        v: 1,
        runId,
        createdAt,
        folder: { id, name: name.slice(0, 80), minted: minted && !isKnown },
        state: 'new',
        reason: null,
        plan: null,
        folderSent: 0,
        paused: false,
        items,
        sent: new Map(),
        at: indexOf(items),
      });
      return runId;
    },
    _icLoad: (runId) => (typeof runId === 'string' ? journals.load(runId) : null),
    _icLoadAll: journals.loadAll,
    _icWrite: journals.write,
    _icCompact: journals.compact,
    _icHold,
    _icWasSentAnywhere,
    _icYieldToP111(momentId) {
      quietly(() => {
        for (const { run, item } of itemsOf(momentId))
          if (isWaiting(item)) quietly(() => _icHold(run, item, 'moved-on-mac'));
      });
    },
    _icRetract(momentId) {
      let answer: ReturnType<ImportRuns['_icRetract']>;
      quietly(() => {
        if (_icWasSentAnywhere(momentId)) return void (answer = 'sent');
        for (const { run, item } of itemsOf(momentId)) {
          if (item.offered) answer = 'sent';
          if (!isWaiting(item)) continue;
          answer ??= 'dropped';
          quietly(() => _icHold(run, item, 'deleted-on-mac'));
          quietly(() => noteOrphans(run, item));
        }
      });
      return answer;
    },
    noteOrphans,
  };
}

async function measured(path: string, kind: RunItem['kind']) {
  const size = await stat(path).then(
    (file) => file.size,
    () => 0,
  );
  const verdict = kind === 'video' ? _icVideoVerdict(size) : 'ok';
  return { size, big: verdict === 'warn' && { big: true as const }, isTooBig: verdict === 'too-big' };
}
