// A build as the update feed offers it. The feed is one JSON record: the newest build for each kind of computer.

import { createPublicKey, verify } from 'node:crypto';
import { _cmp3, _semver3 } from '../relay/account-info';

export interface Release {
  version: string;
  /** The archive's name, beside the feed. */
  file: string;
  size: number;
  /** In hex. */
  sha512: string;
}

/** By the kind of computer: "linux-x64", "darwin-arm64". The signature is Ed25519, in base64. */
export type Feed = Record<string, Release & { signature: string }>;

const SIZE_MAX = 2 * 1024 ** 3;

/** The feed's build for one kind of computer; null when it has none. Throws unless the build is signed for it. */
export function readRelease(feed: string, target: string, publicKey: string): Release | null {
  const offered = entryOf(feed, target);
  if (offered === undefined) return null;
  const { version, file, size, sha512, signature } = (offered ?? {}) as Partial<Feed[string]>;
  const isWhole =
    /^\d+\.\d+\.\d+$/.test(String(version)) &&
    /^\w[\w.-]*$/.test(String(file)) &&
    /^[0-9a-f]{128}$/.test(String(sha512)) &&
    Number.isInteger(size) &&
    size! > 0 &&
    size! <= SIZE_MAX;
  if (!isWhole) throw new Error('The update server’s answer makes no sense');
  const release = { version, file, size, sha512 } as Release;
  const key = createPublicKey({ key: Buffer.from(publicKey, 'base64'), format: 'der', type: 'spki' });
  if (!verify(null, signedText(target, release), key, Buffer.from(String(signature), 'base64')))
    throw new Error('The update isn’t signed by the makers of Kinhaven');
  return release;
}

/** Names the version and the computer too: an old build can't be offered as a new one, nor one for another system. */
export function signedText(target: string, { version, size, sha512 }: Release): Buffer {
  return Buffer.from(['kinhaven', target, version, size, sha512].join('\n'));
}

export function isNewer(one: string, other: string): boolean {
  const [first, second] = [_semver3(one), _semver3(other)];
  return first !== null && second !== null && _cmp3(first, second) > 0;
}

function entryOf(feed: string, target: string): unknown {
  let record: unknown;
  try {
    record = JSON.parse(feed);
  } catch {
    throw new Error('The update server’s answer can’t be read');
  }
  return Object.entries(record ?? {}).find(([name]) => name === target)?.[1];
}
