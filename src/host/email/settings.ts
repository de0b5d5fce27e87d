// Which mailbox a parent has named, and how far it has been read.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { MailboxSettings } from '../../shared/bridge/email';
import { asText } from '../../shared/ops-reducer/foreign';
import { _atomicWriteSync } from '../core/atomic-write';
import type { Host } from '../core/host';
import { ensureDataDir } from '../core/store';

export interface Mailbox extends MailboxSettings {
  /** The number of the newest message that was read. */
  lastUid: number;
  /** Messages are numbered anew when the server changes this. */
  uidValidity?: number;
}

export interface MailboxFile {
  read(): Mailbox;
  /** Throws when the disk refuses. */
  write(mailbox: Mailbox): void;
}

const IMAP_OVER_TLS = 993;

export function createMailboxFile({ dataDir }: Pick<Host, 'dataDir'>): MailboxFile {
  const file = join(dataDir, 'email-meta.json');
  return {
    read: () => wellFormed(readRecord(file)),
    write(mailbox) {
      ensureDataDir(dataDir);
      _atomicWriteSync(file, JSON.stringify(mailbox, null, 2));
    },
  };
}

export function wellFormed(given: { [Field in keyof Mailbox]?: unknown }): Mailbox {
  const { uidValidity } = given;
  return {
    host: asText(given.host),
    port: Number(given.port) || IMAP_OVER_TLS,
    user: asText(given.user),
    folder: asText(given.folder) || 'INBOX',
    lastUid: Number(given.lastUid) || 0,
    ...(typeof uidValidity === 'number' && { uidValidity }),
  };
}

export function isSameMailbox(one: Mailbox, other: Mailbox): boolean {
  return one.host === other.host && one.user === other.user && one.folder === other.folder;
}

/** Empty when it is missing or can't be read: then the mailbox has to be named again. */
function readRecord(file: string): object {
  try {
    return Object(JSON.parse(readFileSync(file, 'utf8'))) as object;
  } catch {
    return {};
  }
}
