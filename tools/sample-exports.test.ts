/*
 * Checks that an export made by writeSampleExport, once its ZIPs are unpacked, is read by the
 * import code as holding what the writer says it holds. The media files go through classify, and
 * each primary gets its time and caption from takenMeta, with the lookup that buildExportIndex
 * built over all the parts together. Each service is tried loose and in three ZIPs, in two time
 * zones.
 */
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, sep } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { takenMeta } from '../src/host/archive/taken-date';
import { buildExportIndex } from '../src/host/imports/export-index';
import { classify, walkedMedia } from '../src/host/imports/import-pairing';
import { extractZip } from '../src/host/imports/zip/zip-extract';
import type { Found } from './sample-exports';
import { SERVICES, writeSampleExport } from './sample-exports';

let dir: string;
beforeAll(() => void (dir = mkdtempSync(join(tmpdir(), 'kh-exports-'))));
afterAll(() => rmSync(dir, { recursive: true, force: true }));

describe.each(['UTC', 'America/Los_Angeles'])('in %s', (zone) => {
  beforeAll(() => void vi.stubEnv('TZ', zone));
  afterAll(() => void vi.unstubAllEnvs());

  test.each(SERVICES.flatMap((service) => [0, 3].map((parts) => [service, parts] as const)))(
    'an export of %s in %i parts is read as what it holds',
    async (service, parts) => {
      const folder = join(dir, `${zone.slice(0, 3)}-${service}-${parts}`);
      const { paths, found } = await writeSampleExport(folder, service, { photos: 100, parts });
      const roots = parts ? paths.map((path) => path.replace('.zip', '')) : paths;
      for (const [at, path] of paths.entries()) if (parts) await extractZip(path, roots[at]!);
      expect(paths).toHaveLength(parts || 1);

      const media = roots.flatMap((root) =>
        readdirSync(root, { recursive: true, withFileTypes: true }).flatMap((entry) =>
          entry.isFile() ? (walkedMedia(join(entry.parentPath, entry.name)) ?? []) : [],
        ),
      );
      const { primaries, pairs } = await classify(media);
      const { lookup, report } = await buildExportIndex(roots);
      // The separator keeps the first part from claiming files of the second: Old photos is also
      // how the path of Old photos-2 begins, and find takes the first root that fits.
      const nameOf = (path: string) =>
        path.slice(roots.find((root) => path.startsWith(root + sep))!.length + 1);
      const read = primaries.map(({ full }): [string, Found] => {
        const { takenMs: ms, caption } = takenMeta(full, { manifest: lookup });
        return [nameOf(full), { ms, caption, role: 'photo' }];
      });
      const overlays = Object.values(pairs).map((path): [string, Found] => [
        nameOf(path),
        { ms: null, caption: '', role: 'overlay' },
      ]);
      // Counted on the list, because Object.fromEntries below would let two photos of one name
      // pass as one.
      expect(read).toHaveLength(100);
      expect(Object.fromEntries([...read, ...overlays])).toEqual(found);
      expect(report()).toMatchObject({ unmatchedEntries: 0, unparseable: [] });
    },
  );
});
