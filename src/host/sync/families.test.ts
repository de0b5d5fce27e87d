import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { createFakeKeystore } from '../../shell/keystore-fake';
import { changeFamily } from './change-family';
import { createFamilies } from './families';
import { createSyncMeta } from './sync-meta';

/** A computer that is with the Millers, was with the Coles before, and has just been let in by the Bakers. */
function computer() {
  const dir = mkdtempSync(join(tmpdir(), 'kh-families-'));
  onTestFinished(() => rmSync(dir, { recursive: true, force: true }));
  const dataDir = join(dir, 'kinhaven-data');
  const put = (rel: string, content: object | string = rel) => {
    mkdirSync(dirname(join(dataDir, rel)), { recursive: true });
    writeFileSync(join(dataDir, rel), typeof content === 'string' ? content : JSON.stringify(content));
  };
  put('config.json', { setupComplete: true, accountId: 'millers' });
  put('family.json', [{ id: 'k1', name: 'Ava' }]);
  put('archive/ava.jpg');
  put('models/speech.bin');
  put('families/coles/config.json', {});
  const host = {
    dataDir,
    now: Date.now,
    log: () => undefined,
    keystore: createFakeKeystore(join(dir, 'keys')),
  };
  const families = createFamilies(host, createSyncMeta(host));
  const at = (...names: string[]) => join(dataDir, ...names);
  return { dir, dataDir, families, put, at, leaving: `${dataDir}.leaving` };
}

/** All that lies beside the keystore, by its path. */
function filesIn(dir: string): string[] {
  return readdirSync(dir, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !entry.parentPath.includes('keys'))
    .map((entry) =>
      join(entry.parentPath, entry.name)
        .slice(dir.length + 1)
        .replaceAll('\\', '/'),
    )
    .toSorted();
}

test.each([0, 1, 2, 3, 4, 5])(
  'a power cut after %i steps leaves every family whole, and the next start ends the move',
  (steps) => {
    const { dir, dataDir, families, put, at, leaving } = computer();
    put('families/bakers/sync-meta.json', {});
    families.moveTo('bakers');
    const done = [
      () => renameSync(dataDir, leaving),
      () => renameSync(join(leaving, 'families/bakers'), dataDir),
      () => (mkdirSync(at('families')), renameSync(leaving, at('families/millers'))),
      () => renameSync(at('families/millers/models'), at('models')),
      () => renameSync(at('families/millers/families/coles'), at('families/coles')),
    ];
    for (const step of done.slice(0, steps)) step();
    expect(changeFamily(dataDir)).toBeNull();
    expect(filesIn(dir)).toEqual([
      'kinhaven-data/families/coles/config.json',
      'kinhaven-data/families/millers/archive/ava.jpg',
      'kinhaven-data/families/millers/config.json',
      'kinhaven-data/families/millers/family.json',
      'kinhaven-data/models/speech.bin',
      'kinhaven-data/sync-meta.json',
    ]);
  },
);

test('a move that the system refuses leaves the open family as it was, and the next start tries again', () => {
  const { dir, dataDir, families, put, at } = computer();
  put('families/bakers/sync-meta.json', {});
  families.moveTo('bakers');
  // No folder can be made where a file stands.
  put('families/bakers/families');
  const before = filesIn(dir);
  expect(changeFamily(dataDir)).toBeInstanceOf(Error);
  expect(filesIn(dir)).toEqual(before);
  rmSync(at('families/bakers/families'));
  expect(changeFamily(dataDir)).toBeNull();
  expect(families.left().map(({ account }) => account)).toEqual(['coles', 'millers']);
});

test('a data folder on another drive is changed there, and a damaged note brings nobody in', () => {
  const { dir, dataDir, families, put } = computer();
  put('families/bakers/sync-meta.json', {});
  mkdirSync(join(dir, 'drive'));
  renameSync(dataDir, join(dir, 'drive/data'));
  symlinkSync(join(dir, 'drive/data'), dataDir);
  families.moveTo('bakers');
  changeFamily(dataDir);
  expect(readdirSync(join(dir, 'drive/data/families'))).toEqual(['coles', 'millers']);
  expect(readlinkSync(dataDir)).toBe(join(dir, 'drive/data'));

  const other = computer();
  writeFileSync(`${other.dataDir}.next-family.json`, '{');
  const before = filesIn(other.dataDir);
  renameSync(other.dataDir, other.leaving);
  changeFamily(other.dataDir);
  expect(filesIn(other.dataDir)).toEqual(before);
});

test.each([
  ['her own account', { account: 'millers', kids: [] }, 'own'],
  ['a family that was left here', { account: 'coles', kids: [{ id: 'k1' }] }, 'other'],
  ['another family', { account: 'bakers', kids: [{ id: 'b1' }], leaves: true }, 'other'],
  ['an account with the same children', { account: 'new', kids: [{ id: 'k1' }] }, 'unsure'],
  ['a new account of the same family', { account: 'new', kids: [{ id: 'k1' }], leaves: false }, 'own'],
  [
    'the family of the parent who parted from her',
    { account: 'new', kids: [{ id: 'k1' }], leaves: true },
    'other',
  ],
  [
    'an invite of his, before anybody knew its kind',
    { account: 'new', kids: [{ id: 'k1' }], leaves: 'unless-archive' },
    'other',
  ],
  [
    'an archive, of her phone’s new account or of his',
    { account: 'new', kids: [{ id: 'k1' }], leaves: 'unless-archive', archiveOnly: true },
    'unsure',
  ],
] as const)('%s: whose it is', (_, joining, whose) => {
  expect(computer().families.whose(joining)).toBe(whose);
});

test('an account that was called somebody else’s may be her own after all, and from there the way leads home', () => {
  const { families, put } = computer();
  const whose = (account: string) => families.whose({ account, kids: [{ id: 'k1' }] });
  put('families/coles/sync-meta.json', { visiting: true });
  expect(whose('coles')).toBe('unsure');
  put('sync-meta.json', { visiting: true });
  expect(whose('coles')).toBe('other');
});

test('an archive computer may know its family by the names alone, when that was begun anew on another phone', () => {
  const { families, put } = computer();
  const kids = [{ id: 'k9', name: 'ava ' }];
  const whose = () => families.whose({ account: 'new', kids, leaves: 'unless-archive', archiveOnly: true });
  expect(whose()).toBe('other');
  put('config.json', { setupComplete: true, accountId: 'millers', archiveMachine: true });
  expect(whose()).toBe('unsure');
  // Nobody takes along the family that she only visits.
  put('sync-meta.json', { visiting: true });
  expect(whose()).toBe('other');
});

test('while she is with somebody else’s family, hers is what was left of her own, in whichever account it is by now', () => {
  const { families, put } = computer();
  const kids = [{ id: 'h1' }];
  put('families/coles/sync-meta.json', { visiting: true });
  put('families/coles/family.json', kids);
  put('families/bakers/config.json', { accountId: 'coles' });
  put('families/bakers/family.json', kids);
  expect(families.home(kids)).toBeUndefined();
  put('sync-meta.json', { visiting: true });
  expect([families.home(kids), families.home([{ id: 'k1' }])]).toEqual(['bakers', undefined]);
  expect([families.leftAt('coles'), families.leftAt('new')]).toEqual(['bakers', 'new']);
});
