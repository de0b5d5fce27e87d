// What the installed app reads to update itself: the newest build for each kind of computer, signed.
import { createHash, createPublicKey, sign, type KeyObject } from 'node:crypto';
import { createReadStream, existsSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { signedText, type Feed, type Release } from '../src/host/updater/release';

/** Enters an archive into the `feed.json` beside it, and answers that file. Builds for other computers stay in it. */
export async function enter(
  archive: string,
  version: string,
  key: KeyObject,
  target = `${process.platform}-${process.arch}`,
): Promise<string> {
  const hash = createHash('sha512');
  for await (const chunk of createReadStream(archive)) hash.update(chunk as Buffer);
  const release: Release = {
    version,
    file: basename(archive),
    size: statSync(archive).size,
    sha512: hash.digest('hex'),
  };
  const file = join(dirname(archive), 'feed.json');
  const feed = existsSync(file) ? (JSON.parse(readFileSync(file, 'utf8')) as Feed) : {};
  const signature = sign(null, signedText(target, release), key).toString('base64');
  writeFileSync(file, `${JSON.stringify({ ...feed, [target]: { ...release, signature } }, null, 2)}\n`);
  return file;
}

/** The text that a build's settings hold as `updates.publicKey`. */
export function publicHalf(key: KeyObject): string {
  return createPublicKey(key).export({ type: 'spki', format: 'der' }).toString('base64');
}
