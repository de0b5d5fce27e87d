// May this leave this computer, and to whom? The one set of rules. Whoever sends something asks it right then, and not when
// it was picked: a parent may have hidden, moved or deleted it since. The page asks through `sharing/door`.

import type { Child, Config, Moment, Scope } from './document';
import { isOfHealth } from './moment-words';
import { own } from './ops-reducer/foreign';
import { folderIsAdminOnly } from './ops-reducer/visibility';

/**
 * Who gets it: the phones and computers of the parent who keeps it, both parents, whoever the family writes to, or whoever sees
 * a card for which the app has picked the moment.
 */
export type Reader = 'own devices' | 'both parents' | 'relatives' | 'anyone';

/** What the rules read of the family. */
export interface Household {
  config: Config;
  family: readonly Pick<Child, 'id'>[];
}

/**
 * What keeps a moment back: it stays on this computer, is of somebody's health, private or not, or lies in a folder of the
 * admin's or in one that this computer doesn't know.
 */
export type Reason = 'here' | 'private' | 'health' | 'health notes' | 'admin' | 'unknown';

/**
 * Something that was asked about. The door makes it, and the bridge takes nothing else where a family's records go out.
 */
export type Leaving<T> = T & { readonly [asked]: true };
declare const asked: unique symbol;

/** A new reason counts for whom it stands here. */
const KEPT_FROM: { readonly [reader in Reader]: readonly Reason[] } = {
  'own devices': ['here'],
  'both parents': ['here', 'private', 'admin'],
  // A new folder is the admin's alone, and what is in it belongs in the newsletter all the same.
  // Where the settings were damaged, nobody can tell which folders were to stay on this computer.
  relatives: ['here', 'private', 'health notes', 'unknown'],
  anyone: ['here', 'private', 'health', 'admin'],
};

const HOLDS: { readonly [reason in Reason]: (moment: Moment, household: Household) => boolean } = {
  here: ({ folderId }, { config }) => isLocalFolder(folderId, config),
  private: (moment, household) => !isSharedMoment(moment, household),
  health: isOfHealth,
  // A photo that only lies in the Health folder is none, and may go where a parent looks at it first.
  'health notes': ({ type }) => isOfHealth({ type }),
  admin: ({ folderId }, { config }) => isAdminsFolder(folderId, config),
  unknown: ({ folderId }, { config }) => !!folderId && !isKnownFolder(folderId, config),
};

export function mayLeave(moment: Moment, to: Reader, household: Household): boolean {
  return keptBecause(moment, to, household) === null;
}

/** `isSent`: a parent pressed Send for just this, which counts although its folder stays on this computer. */
export function keptBecause(
  moment: Moment,
  to: Reader,
  household: Household,
  { isSent = false }: { isSent?: boolean } = {},
): Reason | null {
  const holds = (reason: Reason) => !(isSent && reason === 'here') && HOLDS[reason](moment, household);
  return KEPT_FROM[to].find(holds) ?? null;
}

/** Known to be deleted. What is only missing may be on its way, or in a file that was damaged. */
export function isDeleted(id: string, { deletedMoments = {}, _gone = {} }: Config): boolean {
  return !!own(deletedMoments, id) || !!own(_gone, id);
}

/** The kinds whose own scope decides who sees them. Every other moment is shared, but for a person's private health. */
export const HEALTH_SCOPED: readonly (string | undefined)[] = ['health-record', 'health'];

/** As far as its own privacy goes; its folder has another say. */
export function isSharedMoment(moment: Moment, household: Household): boolean {
  if (HEALTH_SCOPED.includes(moment.type)) return moment.scope === 'shared';
  return !isOfHealth(moment) || healthScope(moment.kidId, household) === 'shared';
}

/** Until the family says otherwise, a child's health is shared, and private is that of a parent or of everybody. */
export function healthScope(personId: string | null | undefined, { config, family }: Household): Scope {
  const key = personId || '_family';
  const said = own(config.healthShare ?? {}, key);
  if (said !== undefined) return said === 'shared' ? 'shared' : 'private';
  return family.some(({ id }) => id === key) ? 'shared' : 'private';
}

/** Whether a folder's moments never leave this computer, also once the folder itself is deleted. */
export function isLocalFolder(folderId: string | null | undefined, { folderReach }: Config): boolean {
  return !!folderId && own(folderReach ?? {}, folderId) === 'local';
}

/** Ids that mean a place of the app itself. No folder `medical` is ever made, but moments are filed under it. */
export const BUILT_IN_PLACES: ReadonlySet<string> = new Set([
  'gallery',
  'timeline',
  'health',
  'medical',
  'letters',
]);

/**
 * Whether a folder's moments must not reach the other parent. Sharing needs evidence: an id that this computer knows nothing
 * of may be a folder that is kept from it.
 */
export function isAdminsFolder(folderId: string | null | undefined, config: Config): boolean {
  if (!folderId) return false;
  return folderIsAdminOnly({ config }, folderId) || !isKnownFolder(folderId, config);
}

function isKnownFolder(folderId: string, { folders, deletedFolders = {} }: Config): boolean {
  if (BUILT_IN_PLACES.has(folderId) || folders?.some(({ id }) => id === folderId)) return true;
  // The moments of a family folder went back to the timeline when it was deleted.
  return Object.hasOwn(deletedFolders, folderId);
}
