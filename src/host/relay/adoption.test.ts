import { randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import { createBinding } from './binding';
import { testComputer } from './test-computer';

const grants = ['old', 'new'].map((name) => ({
  url: `https://${name}.example`,
  grant: { account: name, token: `${name}-token`, key: randomBytes(32) },
})) as [Joining, Joining];
type Joining = { url: string; grant: { account: string; token: string; key: Buffer } };

/** The computer in the folder, whose writes fail from one on: for good, as when it ends there, or only that one. */
function open(dir?: string, failsAt = Infinity, forGood = true) {
  const computer = testComputer({}, dir);
  const { vault, meta } = computer;
  let writes = 0;
  const risky =
    <Args extends unknown[], Answer>(act: (...args: Args) => Answer) =>
    (...args: Args) => {
      const at = writes++;
      if (forGood ? at >= failsAt : at === failsAt) throw new Error('no space left on device');
      return act(...args);
    };
  const binding = createBinding({
    ...computer,
    vault: {
      ...vault,
      writeSecret: risky((...args) => vault.writeSecret(...args)),
      deleteSecret: risky((...args) => vault.deleteSecret(...args)),
      _setSyncKey: risky((...args) => vault._setSyncKey(...args)),
    },
    meta: { ...meta, updateSyncMeta: risky((...args) => meta.updateSyncMeta(...args)) },
  });
  const join = ({ url, grant }: Joining) =>
    binding.adopt(grant, (record) => {
      Object.assign(record, { relayUrl: url, relayAccount: grant.account, joinedViaInvite: true });
    });
  return { ...computer, binding, join, writes: () => writes };
}

const linkOf = ({ url, grant }: Joining) => ({ url, ...grant });

test.each([true, false])(
  'joining takes place whole or not at all, wherever it breaks off (ends there: %s)',
  async (forGood) => {
    const [old, fresh] = grants;
    const ends: string[] = [];
    for (let failsAt = 0; ; failsAt++) {
      const first = open();
      await first.binding.unlock();
      first.join(old);
      const broken = open(first.dir, failsAt, forGood);
      await broken.binding.ready();
      let isToldDone = true;
      try {
        broken.join(fresh);
      } catch (error) {
        isToldDone = false;
        expect((error as Error).message).toContain('disk isn’t full');
      }
      const isThrough = broken.writes() <= failsAt;

      const next = forGood ? open(first.dir) : broken;
      await next.binding.ready();
      const link = next.binding.link();
      expect([linkOf(old), linkOf(fresh)]).toContainEqual(link);
      expect(link?.account).toBe(isToldDone ? 'new' : 'old');
      expect(Object.keys(next.vault._loadSecrets())).toEqual(['sync-key', 'relay-token']);
      ends.push(link!.account);

      if (isThrough) break;
      next.join(fresh);
    }
    expect([ends[0], ends.at(-1)]).toEqual(['old', 'new']);
    expect(ends.length).toBeGreaterThan(4);
  },
);

test('a locked keystore makes no secret look lost', async () => {
  const first = open();
  await first.binding.unlock();
  first.join(grants[0]);
  const locked = testComputer({}, first.dir);
  locked.keystore.mode = 'locked';
  const binding = createBinding(locked);
  await binding.ready();
  expect(binding.link()).toBeNull();
  expect(() => binding.adopt(grants[1].grant, () => undefined)).toThrow('VAULT_LOCKED');
  expect(open(first.dir).vault._loadSecrets()).toEqual(first.vault._loadSecrets());
});
