// A computer of a scripted phone's family, with its archive and its part of the relay's media store.

import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';
import { fakeShell } from '../../../shell/fake';
import { createArchive } from '../../archive/archive';
import type { Connecting } from '../request';
import { testClient } from '../test-computer';
import { createRelayMedia, type RelayMediaOptions } from './media';

export type Kind = 'admin' | 'coparent' | 'archive';

interface Relay {
  url: string;
  certificate: string;
  config: { mediaFmt?: string };
  calls: readonly { path: string }[];
}

interface Phone {
  pairingCode(): string;
  invite(kind: 'coparent' | 'archive'): Promise<{ inviteId: string; accessCode: string }>;
}

export async function mediaComputer(
  relay: Relay,
  phone: Phone,
  {
    kind = 'admin',
    dir,
    ...more
  }: Partial<RelayMediaOptions> & Pick<Connecting, 'after'> & { kind?: Kind; dir?: string } = {},
) {
  const client = testClient(relay, { dir, ...more });
  if (!dir && kind === 'admin') await client.ask['relay:pair-accept']({ code: phone.pairingCode() });
  if (!dir && kind !== 'admin') {
    const { inviteId, accessCode } = await phone.invite(kind);
    expect(await client.ask['relay:invite-accept']({ inviteId, code: accessCode })).toMatchObject({
      ok: true,
    });
  }
  client.format.configure(relay.config);
  const host = { ...client, userDataDir: client.dir, platform: 'linux' as const, shell: fakeShell({}) };
  const archive = createArchive({ ...host, emit: () => undefined });
  const media = createRelayMedia({ ...client, archive, ...more });
  const photos = join(client.dataDir, 'archive', 'photos', '2026');
  mkdirSync(photos, { recursive: true });
  return {
    ...client,
    ...media,
    archive,
    ask: { ...client.ask, ...media.channels },
    /** Puts a file into the archive and answers its path. */
    photo: (name: string, content: Uint8Array | string = name) => {
      writeFileSync(join(photos, name), content);
      return join(photos, name);
    },
  };
}

/** Runs `act` and answers once the relay meets the call that it leads to. */
export async function underWay<T>(relay: Relay, path: string, act: () => T): Promise<{ end: T }> {
  const seen = relay.calls.length;
  const end = act();
  await expect.poll(() => relay.calls.slice(seen).some((call) => call.path === path)).toBe(true);
  return { end };
}
