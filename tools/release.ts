// Signs the archive that `npm run package` made and enters it into the update feed beside it.
//   npm run release -- <file of the private key>     (made when there is none)
// Builds for other kinds of computer stay in the feed when its present file lies beside the archive.
import { createPrivateKey, generateKeyPairSync } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { defaultSettings } from '../src/shared/settings';
import { archiveName, ownVersion } from './package-folder';
import { enter, publicHalf } from './release-feed';

const [keyFile] = process.argv.slice(2);
const archive = join('dist', 'package', archiveName());
if (!keyFile) fail('Say which key signs the build: npm run release -- <file of the private key>');
if (!existsSync(archive)) fail('There is no archive of this version yet: npm run package makes it.');

/** The key whose builds the installed apps take, once there are any. */
const trusted = defaultSettings.updates.publicKey;
if (!existsSync(keyFile)) {
  if (trusted) fail(`There is no key in ${keyFile}, and the installed apps take builds of one key only.`);
  const { privateKey } = generateKeyPairSync('ed25519');
  writeFileSync(keyFile, privateKey.export({ type: 'pkcs8', format: 'pem' }), { mode: 0o600, flag: 'wx' });
  console.log(`Made a new key in ${keyFile}. Keep it: the installed app takes updates from no other.`);
}
const key = createPrivateKey(readFileSync(keyFile));
if (trusted && trusted !== publicHalf(key))
  fail('This key doesn’t belong to updates.publicKey, so the installed apps would refuse the build.');
console.log(`updates.publicKey: ${publicHalf(key)}`);
console.log(
  `Upload these two to the folder of updates.feed, in this order:\n${archive}\n${await enter(archive, ownVersion(), key)}`,
);

function fail(sentence: string): never {
  console.error(sentence);
  process.exit(1);
}
