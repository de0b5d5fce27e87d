// Signs the archive that `npm run package` made and enters it into the update feed beside it.
//   npm run release -- <file of the private key>     (made when there is none)
import { createPrivateKey, generateKeyPairSync } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { archiveName, ownVersion } from './package-folder';
import { enter, publicHalf } from './release-feed';

const [keyFile] = process.argv.slice(2);
const archive = join('dist', 'package', archiveName());
if (!keyFile) fail('Say which key signs the build: npm run release -- <file of the private key>');
if (!existsSync(archive)) fail('There is no archive of this version yet: npm run package makes it.');

if (!existsSync(keyFile)) {
  const { privateKey } = generateKeyPairSync('ed25519');
  writeFileSync(keyFile, privateKey.export({ type: 'pkcs8', format: 'pem' }), { mode: 0o600, flag: 'wx' });
  console.log(`Made a new key in ${keyFile}. Keep it: the installed app takes updates from no other.`);
}
const key = createPrivateKey(readFileSync(keyFile));
console.log(`updates.publicKey: ${publicHalf(key)}`);
console.log(
  `Upload these two to the folder of updates.feed, in this order:\n${archive}\n${await enter(archive, ownVersion(), key)}`,
);

function fail(sentence: string): never {
  console.error(sentence);
  process.exit(1);
}
