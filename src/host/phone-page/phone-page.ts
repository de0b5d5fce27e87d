// Lets a parent's phone send a moment straight into this computer's archive, with no account and no relay in between.

import { readFileSync } from 'node:fs';
import { networkInterfaces } from 'node:os';
import type { mobile } from '../../shared/bridge/mobile';
import type { Handlers } from '../../shared/bridge/table';
import { attempt } from '../core/failures';
import type { Host } from '../core/host';
import { keyToFile } from '../core/store';
import { qrPicture } from '../system/qr';
import { createCaptures, type PhotoStore } from './captures';
import { createCompanion } from './companion';
import { createTunnel } from './tunnel';

export interface PhonePage {
  readonly channels: Handlers<typeof mobile>;
  /** Ends the page and its public address. */
  readonly stop: () => void;
}

export interface PhonePageOptions {
  print?: (line: string) => void;
  interfaces?: typeof networkInterfaces;
}

type PhoneHost = Pick<Host, 'dataDir' | 'userDataDir' | 'platform' | 'settings' | 'now' | 'emit'>;

export function createPhonePage(
  host: PhoneHost,
  archive: PhotoStore,
  { print = console.log, interfaces = networkInterfaces }: PhonePageOptions = {},
): PhonePage {
  const { dataDir, emit } = host;
  const capture = createCaptures(host, archive);
  const tunnel = createTunnel(host);
  const companion = createCompanion({
    family: () => readFamily(dataDir),
    async keep(sent) {
      const captured = await capture(sent);
      const { kidId, type } = captured;
      const photo = captured.photo !== null;
      // Without a window nobody makes a moment of it; its photo still lies in the archive.
      const became = emit('mobile:capture', captured) === false ? 'not delivered' : 'filed';
      print(`[phone] ${became} ${JSON.stringify({ type, kidId, photo })}`);
      return { photo };
    },
    onMessage: (text) => emit('mobile:incoming', { text }),
    print,
  });
  const withToken = (base: string): string => `${base}/?t=${companion.token}`;

  async function openTunnel(port: number): Promise<void> {
    const address = await tunnel._startCloudflaredTunnel(port, (message) =>
      emit('mobile:tunnel-progress', { message }),
    );
    if (!address) return;
    const url = withToken(address);
    emit('mobile:tunnel-ready', { url, qr: await codeOf(url) });
  }

  return {
    channels: {
      'mobile:start': () =>
        attempt(async () => {
          const port = await companion.open();
          const lanUrl = withToken(`http://${_getLocalIP(interfaces)}:${port}`);
          const address = tunnel.address();
          if (address) {
            const tunnelUrl = withToken(address);
            const qr = await codeOf(tunnelUrl).catch(() => null);
            return {
              url: tunnelUrl,
              lanUrl,
              tunnelUrl,
              qr: qr ?? (await codeOf(lanUrl)),
              tunnelReady: qr !== null,
            };
          }
          // The phone goes on with the local address when there is no other.
          openTunnel(port).catch(() => undefined);
          return { url: lanUrl, lanUrl, tunnelUrl: null, qr: await codeOf(lanUrl) };
        }),

      'mobile:push'({ text }) {
        companion._mobilePush({ type: 'ai', text });
        return { ok: true };
      },
    },

    stop() {
      tunnel.stop();
      companion.close();
    },
  };
}

/** The first address under which other devices of the network find this computer. */
export function _getLocalIP(interfaces: typeof networkInterfaces = networkInterfaces): string {
  const outward = Object.values(interfaces())
    .flatMap((each) => each ?? [])
    .find(({ family, internal }) => family === 'IPv4' && !internal);
  return outward?.address ?? '127.0.0.1';
}

function codeOf(url: string): Promise<string> {
  return qrPicture(url, { width: 220, margin: 2, dark: '#c9a96e', light: '#0a0b0c' });
}

function readFamily(dataDir: string): { id: string; name: string }[] {
  try {
    const family = JSON.parse(readFileSync(keyToFile(dataDir, 'family'), 'utf8')) as {
      id: string;
      name: string;
    }[];
    return family.map(({ id, name }) => ({ id, name }));
  } catch {
    return [];
  }
}
