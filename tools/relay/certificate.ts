// The certificate of the local relay. It is made once and cached in the temporary folder, so that programs which read it
// only when they start (Node's NODE_EXTRA_CA_CERTS) find it under a steady name.
import { X509Certificate, createHash, generateKeyPairSync, randomBytes, sign } from 'node:crypto';
import { mkdtemp, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir, userInfo } from 'node:os';
import { join } from 'node:path';

export interface TestCertificate {
  /** The certificate as PEM text. */
  certificate: string;
  key: string;
  /** Where the PEM text lies, for `NODE_EXTRA_CA_CERTS`. */
  file: string;
  /** Base64 SHA-256 of the public key, for Chromium's `--ignore-certificate-errors-spki-list`. */
  spki: string;
}

const DAY_MS = 24 * 60 * 60 * 1000;
const PERIOD_MS = 30 * DAY_MS;
const LIFE_MS = 70 * DAY_MS;

export async function testCertificate(): Promise<TestCertificate> {
  // A new folder every 30 days for a certificate that lives 70: none is ever replaced under a running program.
  const now = realTime();
  const period = Math.floor(now / PERIOD_MS);
  const folder = join(tmpdir(), `kinhaven-test-certificate-${userInfo().uid}-${period}`);
  return (await read(folder)) ?? (await make(folder, now));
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

/** Whoever checks the certificate goes by the real date, whatever a test has made of its own. */
function realTime(): number {
  return performance.timeOrigin + performance.now();
}

async function make(folder: string, now: number): Promise<TestCertificate> {
  const fresh = await mkdtemp(`${folder}-`);
  try {
    const { certificate, key } = selfSigned(now);
    await writeFile(join(fresh, 'key.pem'), key, { mode: 0o600 });
    await writeFile(join(fresh, 'certificate.pem'), certificate);
    // Another process may have been quicker: then its certificate is the one that everybody uses.
    await rename(fresh, folder).catch(() => undefined);
  } finally {
    await rm(fresh, { recursive: true, force: true });
  }
  const made = await read(folder);
  if (!made) throw new Error(`The test certificate in ${folder} can't be read; remove that folder.`);
  return made;
}

/** For `localhost` and 127.0.0.1, both as PEM text. */
function selfSigned(now: number): { certificate: string; key: string } {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const name = sequence(der(0x31, sequence(COMMON_NAME, der(0x0c, Buffer.from('localhost')))));
  const isAuthority = sequence(BASIC_CONSTRAINTS, TRUE, der(0x04, sequence(TRUE)));
  const names = sequence(der(0x82, Buffer.from('localhost')), der(0x87, Buffer.from([127, 0, 0, 1])));
  const content = sequence(
    der(0xa0, der(0x02, Buffer.from([2]))),
    der(0x02, Buffer.concat([Buffer.from([1]), randomBytes(15)])),
    ECDSA_WITH_SHA256,
    name,
    sequence(time(now - DAY_MS), time(now + LIFE_MS)),
    name,
    publicKey.export({ type: 'spki', format: 'der' }),
    der(0xa3, sequence(isAuthority, sequence(SUBJECT_ALT_NAME, der(0x04, names)))),
  );
  const signature = Buffer.concat([Buffer.from([0]), sign('sha256', content, privateKey)]);
  const base64 = sequence(content, ECDSA_WITH_SHA256, der(0x03, signature)).toString('base64');
  const lines = base64.match(/.{1,64}/g)!.join('\n');
  return {
    certificate: `-----BEGIN CERTIFICATE-----\n${lines}\n-----END CERTIFICATE-----\n`,
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }) as string,
  };
}

// The few pieces of DER that a certificate is written with: a tag, a length and the content.
const TRUE = der(0x01, Buffer.from([0xff]));
const COMMON_NAME = der(0x06, Buffer.from('550403', 'hex'));
const BASIC_CONSTRAINTS = der(0x06, Buffer.from('551d13', 'hex'));
const SUBJECT_ALT_NAME = der(0x06, Buffer.from('551d11', 'hex'));
const ECDSA_WITH_SHA256 = sequence(der(0x06, Buffer.from('2a8648ce3d040302', 'hex')));

function der(tag: number, content: Buffer): Buffer {
  const { length } = content;
  const size = length < 128 ? [length] : length < 256 ? [0x81, length] : [0x82, length >> 8, length & 255];
  return Buffer.concat([Buffer.from([tag, ...size]), content]);
}

function sequence(...parts: Buffer[]): Buffer {
  return der(0x30, Buffer.concat(parts));
}

function time(at: number): Buffer {
  const digits = new Date(at).toISOString().replace(/\D/g, '').slice(2, 14);
  return der(0x17, Buffer.from(`${digits}Z`));
}
