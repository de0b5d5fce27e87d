// What no backup holds: the keys to the family's account, which would lie open on a drive that is lost or lent.

import { basename } from 'node:path';

export const CREDENTIAL_FILES: readonly string[] = ['_secrets.enc', '_machine.key', '_machine.key.enc'];
/** Those files, what is written on the way to them and what was set aside of them. */
const CREDENTIALS =
  /^(?:(?:_secrets\.enc|_machine\.key)(?:\..*)?|_secrets\.lock|_(?:secrets|machine)\..*\.unreadable-\d+)$/i;

export function isCredentialFile(rel: string): boolean {
  return CREDENTIALS.test(basename(rel.replaceAll('\\', '/')));
}
