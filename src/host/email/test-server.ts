// An IMAP server with one mailbox, as tests fill it.

import { createRequire } from 'node:module';
import type { AddressInfo, Server } from 'node:net';
import { onTestFinished } from 'vitest';
import { testCertificate } from '../../../tools/relay/certificate';

interface Stored {
  raw: string;
  uid: number;
  flags: string[];
}

interface ImapServer {
  server: Server;
  listen(port: number, host: string, ready: () => void): void;
  close(done: () => void): void;
  getMailbox(path: string): { messages: Stored[]; uidvalidity: number };
  appendMessage(path: string, flags: string[], date: string, raw: string): void;
}

const hoodiecrow = createRequire(import.meta.url)('hoodiecrow-imap') as (options: object) => ImapServer;

export async function startMailServer(): Promise<{
  port: number;
  certificate: string;
  inbox: { messages: Stored[]; uidvalidity: number };
  receive: (...raw: (string | Buffer)[]) => void;
}> {
  const { certificate, key } = await testCertificate();
  const server = hoodiecrow({
    secureConnection: true,
    credentials: { cert: certificate, key },
    users: { anna: { password: 'right' } },
    storage: { INBOX: {}, '': { separator: '/', folders: { School: {} } } },
  });
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready));
  onTestFinished(() => new Promise((done) => server.close(done)));
  return {
    port: (server.server.address() as AddressInfo).port,
    certificate,
    inbox: server.getMailbox('INBOX'),
    receive(...raw) {
      for (const each of raw)
        server.appendMessage('INBOX', [], '01-Jan-2026 10:00:00 +0000', each.toString('latin1' as never));
    },
  };
}
