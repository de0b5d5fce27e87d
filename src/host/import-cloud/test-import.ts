// An archive computer with an import on its disk and on its timeline, as the import and the page leave it.

import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect } from 'vitest';
import type { Moment } from '../../shared/document/index';
import { mediaComputer, type Kind } from '../relay/media/test-media';
import { writeRecord } from '../relay/test-computer';
import { createImportRuns, importCloudChannels } from './import-cloud';
import type { NewItem } from './runs';

type Relay = Parameters<typeof mediaComputer>[0];
type Phone = Parameters<typeof mediaComputer>[1];

export const FOLDER = { id: 'f1', name: 'Old phone', minted: true };

let jpeg: Promise<Buffer> | undefined;

/** A picture like no other. */
export async function picture(name: string): Promise<Buffer> {
  jpeg ??= sharp({ create: { width: 400, height: 300, channels: 3, background: 'teal' } })
    .jpeg()
    .toBuffer();
  return Buffer.concat([await jpeg, Buffer.from(name)]);
}

export async function archiveComputer(relay: Relay, phone: Phone, kind: Kind = 'archive') {
  const { dir } = await mediaComputer(relay, phone, { kind });
  return startAgain(relay, phone, dir);
}

/** The computer in that folder, after the app was started again. */
export async function startAgain(relay: Relay, phone: Phone, dir: string) {
  const dataDir = join(dir, 'kinhaven-data');
  const logged: unknown[] = [];
  const log = (_kind: string, detail: unknown) => void logged.push(detail);
  const runs = createImportRuns({ dataDir, now: Date.now, log });
  const computer = await mediaComputer(relay, phone, { dir, imports: runs });
  const stills = new Set<string>();
  const system = { makesStills: true };
  const channels = importCloudChannels({
    ...computer,
    runs,
    archive: {
      ...computer.archive,
      get canMakePosters() {
        return system.makesStills;
      },
      async _makeVideoPoster(path) {
        if (!stills.has(path)) return null;
        const poster = path.replace(/\.\w+$/, '.poster.jpg');
        writeFileSync(poster, await picture(path));
        return poster;
      },
    },
  });

  const read = <T>(key: string, otherwise: T) => {
    const file = join(dataDir, `${key}.json`);
    return existsSync(file) ? (JSON.parse(readFileSync(file, 'utf8')) as T) : otherwise;
  };
  const timeline = () => read<Moment[]>('events', []);
  /** As the page saves what a parent changed. */
  const change = (id: string, more: Partial<Moment> | null) =>
    writeRecord(
      dataDir,
      'events',
      timeline().flatMap((moment) => (moment.id !== id ? moment : more ? { ...moment, ...more } : [])),
    );

  return {
    ...computer,
    runs,
    timeline,
    change,
    /** Deletes the file of a moment that stays on the timeline. */
    remove(id: string) {
      const moment = timeline().find((each) => each.id === id);
      rmSync(String(moment?.photo ?? moment?.video));
    },
    restore: (moments: Moment[]) => writeRecord(dataDir, 'events', moments),
    async join(family: Phone) {
      const { inviteId, accessCode } = await family.invite('archive');
      expect(await computer.ask['relay:invite-accept']({ inviteId, code: accessCode })).toMatchObject({
        ok: true,
      });
    },
    logged,
    /** Clips of which the system can make a still. */
    stills,
    system,
    /** Makes the folder one that both parents see, or the admin alone. */
    openFolder: (visibility = 'family', id = FOLDER.id) =>
      writeRecord(dataDir, 'config', {
        folders: [{ id, name: FOLDER.name, icon: '📷' }],
        folderVisibility: { [id]: { visibility } },
      }),
    /** Imports files of these names, a clip with its still beside it, and answers the run that waits for Send. */
    async add(names: readonly string[], folder = FOLDER, duplicates: string[] = []): Promise<string> {
      const place = join(dataDir, 'archive', 'imports', '2019');
      mkdirSync(place, { recursive: true });
      const items: NewItem[] = [];
      const moments = timeline();
      for (const [at, name] of names.entries()) {
        const path = join(place, name);
        const eventId = name.replace(/\.\w+$/, '');
        const isClip = name.endsWith('.mp4');
        writeFileSync(path, isClip ? `clip ${name}` : await picture(name));
        if (isClip && !name.startsWith('bare'))
          writeFileSync(join(place, `${eventId}.poster.jpg`), await picture(name));
        const takenAt = Date.UTC(2019, 4, 1 + at);
        const kind = isClip ? 'video' : 'photo';
        items.push({ eventId, path, kind, takenAt });
        moments.push({
          id: eventId,
          source: 'import',
          type: kind,
          ts: new Date(takenAt).toISOString(),
          text: `Caption of ${name}`,
          folderId: folder.id,
          folderOnly: true,
          [kind]: path,
        });
      }
      writeRecord(dataDir, 'events', moments);
      return runs._icCreateFromIngest(
        folder,
        items,
        duplicates.map((eventId) => ({ eventId: eventId || null, path: join(place, `${eventId}.jpg`) })),
      );
    },
    send: (runId: string, retryHeld = false) => channels['import:cloud-run']({ runId, retryHeld }),
    pause: (runId: string) => channels['import:cloud-pause']({ runId }),
    resume: () => channels['import:cloud-resume'](),
    status: (runId?: string) => channels['import:cloud-status']({ runId }),
    size: (runId: string) => channels['import:cloud-size']({ runId }),
  };
}
