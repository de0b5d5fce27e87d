import type { Household } from '../../shared/leaving';
import { readText } from './private-file';
import { keyToFile } from './store';

/**
 * What the rules of leaving read of the family, as the page last saved it: for what the host sends by itself. Throws when it
 * is there and can't be read, and then nobody can say what may go.
 */
export function readHousehold(dataDir: string): Household {
  const read = <Key extends keyof Household>(key: Key, otherwise: Household[Key]): Household[Key] => {
    const text = readText(keyToFile(dataDir, key));
    return ((text && JSON.parse(text)) || otherwise) as Household[Key];
  };
  return { config: read('config', {}), family: read('family', []) };
}
