// A parent's own mailbox, read on this computer without the family's relay.

import type { email } from '../../shared/bridge/email';
import type { Handlers } from '../../shared/bridge/table';
import type { Places } from '../archive/places';
import { attempt, inWords } from '../core/failures';
import type { Host } from '../core/host';
import type { Store } from '../core/store';
import type { Vault } from '../core/vault';
import type { Documents } from '../documents/documents';
import { keepingAttachments } from './attachments';
import { checkMailbox } from './check';
import { picturesFromWeb } from './pictures';
import { createMailboxFile, isSameMailbox, wellFormed, type Mailbox } from './settings';

export interface EmailOptions extends Pick<Host, 'dataDir' | 'now'> {
  store: Pick<Store, 'get'>;
  vault: Vault;
  archive: Pick<Places, 'makeFolder'>;
  documents: Pick<Documents, '_extractDocText'>;
  /** A certificate to trust beside the usual authorities. */
  ca?: string;
}

const PASSWORD = 'email-imap';

export function emailChannels(options: EmailOptions): Handlers<typeof email> {
  const { store, vault, now, ca } = options;
  const file = createMailboxFile(options);
  const keepAttachments = keepingAttachments(options.archive, options.documents);

  /** Throws with the sentence that says why there is none. */
  async function passwordFor({ host, user }: Mailbox): Promise<string> {
    if (!host || !user) throw new Error('Email not set up yet');
    await vault.opened();
    if (!Object.hasOwn(vault._loadSecrets(), PASSWORD)) throw new Error('No email password saved');
    const secret = vault.readSecret(PASSWORD);
    if (!secret) throw new Error('Could not read saved password');
    return secret.password;
  }

  return {
    'email:picture': picturesFromWeb(),

    'email:get-config'() {
      const { host, port, user, folder } = file.read();
      const config = store.get('config') as { parentEmail?: string } | null;
      const known = config?.parentEmail || '';
      return { host, port, user, folder, configured: Boolean(known || host), parentEmail: known || user };
    },

    async 'email:save-config'({ password, ...settings }) {
      const saved = await attempt(() => {
        const before = file.read();
        const named = wellFormed(settings);
        // Another mailbox counts its messages in its own way.
        file.write(isSameMailbox(before, named) ? { ...before, port: named.port } : named);
        return {};
      });
      if (!saved.ok || !password) return saved;
      return attempt(async () => {
        await vault.unlock();
        vault.writeSecret(PASSWORD, { label: 'Email (IMAP)', username: settings.user, password });
        return {};
      });
    },

    async 'email:check'({ max = 30 }) {
      const mailbox = file.read();
      try {
        const messages = await checkMailbox({
          mailbox,
          password: await passwordFor(mailbox),
          max,
          now,
          keepAttachments,
          ca,
          arrived(lastUid, uidValidity) {
            const latest = file.read();
            // A parent may have named another one meanwhile.
            if (!isSameMailbox(latest, mailbox)) return;
            const isFurther = latest.uidValidity !== uidValidity || lastUid > latest.lastUid;
            if (isFurther) file.write({ ...latest, lastUid, uidValidity });
          },
        });
        return { ok: true, messages };
      } catch (error) {
        return { ok: false, error: reason(error, mailbox) };
      }
    },
  };
}

const UNREACHABLE =
  /^(?:E(?:NOTFOUND|AI_AGAIN|CONNREFUSED|CONNRESET|HOSTUNREACH|NETUNREACH|TIMEDOUT)|.*_TIMEOUT)$/;

function reason(error: unknown, { host }: Mailbox): string {
  const {
    code = '',
    authenticationFailed,
    responseText,
  } = error as NodeJS.ErrnoException & {
    authenticationFailed?: boolean;
    responseText?: string;
  };
  if (authenticationFailed)
    return `${host} doesn’t accept this user name and password. Some providers want an app password here.`;
  if (UNREACHABLE.test(code))
    return `${host} can’t be reached. Check the server’s name and your internet connection.`;
  return responseText || inWords(error);
}
