// Where the families lie that this computer has left, and whose the records of a folder are.

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { LeftFamily } from '../../shared/bridge/relay-account';
import type { Config } from '../../shared/document/index';
import { asText, isRecord } from '../../shared/ops-reducer/foreign';
import { readText } from '../core/private-file';
import { keyToFile } from '../core/store';
import type { SyncMeta } from './sync-meta';

/** Below the data folder. */
export const FAMILIES = 'families';

/** Where a family lies, or will lie, that isn't the one in the data folder. */
export function familyFolder(dataDir: string, account: string): string {
  // The account comes from outside, and must name no other place.
  return join(dataDir, FAMILIES, encodeURIComponent(account || 'unnamed').replaceAll('.', '%2E'));
}

/** What `familyFolder` made a folder's name of; blank for any other name. */
export function accountOf(name: string): string {
  try {
    return decodeURIComponent(name);
  } catch {
    return '';
  }
}

/** Families without an account have no name of their own, and there may be two. */
export function freePlace(folder: string): string {
  for (let more = 1; ; more++) {
    const place = more > 1 ? `${folder}-${more}` : folder;
    if (!existsSync(place)) return place;
  }
}

/** The account that the records of a data folder belong to: the one in use, or the last one. Blank when there was none. */
export function accountIn(folder: string): string {
  const [meta, config] = ['sync-meta', 'config'].map((key) => readJson(keyToFile(folder, key)));
  return asText((meta as SyncMeta | null)?.relayAccount) || asText((config as Config | null)?.accountId);
}

/** How a parent knows the family whose records lie in a folder; null when there are none. */
export function familyIn(folder: string): Omit<LeftFamily, 'account'> | null {
  if (!existsSync(keyToFile(folder, 'config'))) return null;
  const [children, settings, meta] = ['family', 'config', 'sync-meta'].map((key) =>
    readJson(keyToFile(folder, key)),
  );
  const names = (Array.isArray(children) ? children : [])
    .filter(isRecord)
    .map((child) => asText(child['name']));
  const own = (settings as Config | null)?.isCoParent !== true && !(meta as SyncMeta | null)?.visiting;
  return { children: names.filter(Boolean), own };
}

/** Null when there is none, or it is damaged. Throws when the disk doesn't give it. */
export function readJson(file: string): unknown {
  const text = readText(file);
  try {
    return text === null ? null : (JSON.parse(text) as unknown);
  } catch {
    return null;
  }
}
