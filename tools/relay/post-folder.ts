// The family's post as a folder: a mail file dropped into it arrives, and what the family sends lies in `sent`.
import { existsSync, mkdirSync, readdirSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { readMail } from './raw-mail';
import { sentPage } from './sent-page';
import type { LocalRelay } from './server';
import type { Account } from './state';

/**
 * Also the time for which a dropped file must stay unchanged, as deliver compares two looks.
 */
const LOOK_AGAIN_MS = 1000;

type PostOffice = Pick<LocalRelay, 'account' | 'receive'>;

/** `running` answers the relay while there is one. Answers what ends it. */
export function watchPost(folder: string, running: () => PostOffice | null | undefined): () => void {
  // Makes the folder itself too, and doesn't mind what already exists.
  for (const name of ['arrived', 'sent']) mkdirSync(join(folder, name), { recursive: true });
  let seen = new Map<string, string>();
  // How many entries of account.sent have been dealt with. It starts at 0 with each watch, which
  // is why keepSent leaves existing files alone.
  let written = 0;

  async function deliver(relay: PostOffice): Promise<void> {
    const found = new Map<string, string>();
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      // Passes over the two subfolders and hidden files.
      if (!entry.isFile() || entry.name.startsWith('.')) continue;
      const file = join(folder, entry.name);
      const { size, mtimeMs } = statSync(file);
      found.set(file, `${size} ${mtimeMs}`);
      // One that still grows is being copied.
      if (seen.get(file) !== found.get(file)) continue;
      // Moved before it is read, so a file that can't be parsed fails once and then lies in
      // `arrived`, instead of failing at every look.
      renameSync(file, join(folder, 'arrived', entry.name));
      const mail = await readMail(await readFile(join(folder, 'arrived', entry.name)));
      await relay.receive({ ...mail, trusted: true });
    }
    seen = found;
  }

  function keepSent({ sent }: Account): void {
    for (; written < sent.length; written++) {
      const mail = sent[written]!;
      const day = new Date(mail.at).toISOString().replace(/[T:]/g, '-').slice(0, 16);
      const subject = mail.subject.replace(/[^\p{L}\p{N} ]+/gu, ' ').trim();
      // The time is in UTC, to the minute. The running number keeps apart two mails with the same
      // minute and subject.
      const file = join(folder, 'sent', `${day} ${subject.slice(0, 60)} ${written + 1}.html`);
      if (!existsSync(file)) writeFileSync(file, sentPage(mail));
    }
  }

  let stopped = false;
  const look = async () => {
    const relay = running();
    const account = relay && familyOf(relay);
    try {
      // Comes before the delivery, so a mail file that fails can't hold back what was sent.
      if (account) keepSent(account);
      if (account) await deliver(relay);
    } catch (error) {
      console.error('The post folder:', (error as Error).message);
    }
    // Set only once this look is over, so two looks never overlap; unref lets the process end
    // despite the timer.
    if (!stopped) timer = setTimeout(() => void look(), LOOK_AGAIN_MS).unref();
  };
  let timer = setTimeout(() => void look(), LOOK_AGAIN_MS).unref();
  return () => {
    // clearTimeout can't reach a look that is under way; the flag keeps that one from setting the
    // next timer.
    stopped = true;
    clearTimeout(timer);
  };
}

/** Null before one has registered. */
function familyOf(relay: PostOffice): Account | null {
  try {
    return relay.account();
  } catch {
    return null;
  }
}
