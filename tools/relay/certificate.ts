// The certificate of the local relay. It is made once by openssl and cached in the temporary folder, so that programs
// which read it only when they start (Node's NODE_EXTRA_CA_CERTS) find it under a steady name.
import { execFile } from 'node:child_process';
import { X509Certificate, createHash } from 'node:crypto';
import { mkdtemp, readFile, rename, rm } from 'node:fs/promises';
import { tmpdir, userInfo } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';

export interface TestCertificate {
  /** The certificate as PEM text. */
  certificate: string;
  key: string;
  /** Where the PEM text lies, for `NODE_EXTRA_CA_CERTS`. */
  file: string;
  /** Base64 SHA-256 of the public key, for Chromium's `--ignore-certificate-errors-spki-list`. */
  spki: string;
}

const PERIOD_MS = 30 * 24 * 60 * 60 * 1000;
const REQUEST =
  'req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -days 70 -subj /CN=localhost ' +
  '-addext subjectAltName=DNS:localhost,IP:127.0.0.1';

export async function testCertificate(): Promise<TestCertificate> {
  // A new folder every 30 days for a certificate that lives 70: none is ever replaced under a running program.
  const period = Math.floor(Date.now() / PERIOD_MS);
  const folder = join(tmpdir(), `kinhaven-test-certificate-${userInfo().uid}-${period}`);
  return (await read(folder)) ?? (await make(folder));
}

async function read(folder: string): Promise<TestCertificate | null> {
  const file = join(folder, 'certificate.pem');
  try {
    const [certificate, key] = await Promise.all([
      readFile(file, 'utf8'),
      readFile(join(folder, 'key.pem'), 'utf8'),
    ]);
    const publicKey = new X509Certificate(certificate).publicKey.export({ type: 'spki', format: 'der' });
    return { certificate, key, file, spki: createHash('sha256').update(publicKey).digest('base64') };
  } catch {
    return null;
  }
}

async function make(folder: string): Promise<TestCertificate> {
  const fresh = await mkdtemp(`${folder}-`);
  try {
    const files = ['-keyout', join(fresh, 'key.pem'), '-out', join(fresh, 'certificate.pem')];
    await promisify(execFile)('openssl', [...REQUEST.split(' '), ...files]);
    // Another process may have been quicker: then its certificate is the one that everybody uses.
    await rename(fresh, folder).catch(() => undefined);
  } catch (error) {
    throw new Error('The local relay needs openssl to make its test certificate.', { cause: error });
  } finally {
    await rm(fresh, { recursive: true, force: true });
  }
  const made = await read(folder);
  if (!made) throw new Error(`The test certificate in ${folder} can't be read; remove that folder.`);
  return made;
}
