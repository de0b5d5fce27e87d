// A damaged file, and a backup that others had in their hands, may hold anything in any record. Each single one passes the door
// for foreign data when it is read; what holds them together stays, or a family would lose all its lists for one bad note.

import type { Config, LettersCards, Lists, Memory } from '../../../shared/document';
import { sharedLists } from '../../../shared/ops-reducer/shared-records';
import { isRecord, mapIn, type Fields } from '../../../shared/ops-reducer/foreign';
import { wellFormedList, wellFormedMap } from '../../../shared/well-formed';

export function soundLists(stored: unknown): Lists {
  const lists = isRecord(stored) ? stored : {};
  for (const [name, { containers }] of sharedLists) {
    const store = isRecord(lists[name]) ? lists[name] : {};
    if (containers) store[containers] = wellFormedList(store[containers] as Fields[], 'container');
    store['items'] = wellFormedList(store['items'] as Fields[], 'item');
    lists[name] = store;
  }
  const custom = wellFormedMap(lists['custom'] as Lists['custom']);
  for (const list of Object.values(custom)) list.items = wellFormedList(list.items, 'item');
  const ofPhones: unknown = mapIn(lists, 'custom').items;
  if (Array.isArray(ofPhones)) Object.assign(custom, { items: wellFormedList(ofPhones as Fields[], 'item') });
  return { ...(lists as unknown as Lists), custom };
}

export function soundLetters(stored: unknown): LettersCards {
  const { folders, items, ...more } = (isRecord(stored) ? stored : {}) as Partial<LettersCards>;
  return { ...more, folders: wellFormedMap(folders), items: wellFormedMap(items, 'item') };
}

export function soundMemory(stored: unknown): Memory {
  const memory = (isRecord(stored) ? stored : {}) as Partial<Memory>;
  return { ...memory, senderRules: wellFormedMap(memory.senderRules, 'rule') };
}

/** Of the settings these are lists of records: the folders, and changes that wait for what they are about. Null is no setting. */
export function soundConfig(stored: Config | null): Config {
  const config: Config & Fields = isRecord(stored) ? stored : {};
  for (const name of Object.keys(config)) if (config[name] === null) delete config[name];
  for (const name of ['folders', '_earlyChanges'])
    if (config[name] !== undefined) config[name] = wellFormedList(config[name] as Fields[]);
  return config;
}
