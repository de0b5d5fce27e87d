/*
 * Runs the wake socket of a whole client against a local relay, while the test ends the client's
 * timers by hand. Real network events still take their own time, so each step waits for a state
 * before it ends the next timer. The list of waiting timers shows what the socket plans: a ping,
 * another attempt or nothing.
 */
import { expect, test, vi } from 'vitest';
import { _relayWsUrl } from './wake-socket';
import { handTimers, testClient } from './test-computer';
import { phone, relay } from './test-relay';

async function pairedComputer() {
  const time = handTimers();
  const clock = { now: 1_000_000 };
  const client = testClient(relay, { after: time.after, now: () => clock.now });
  await client.open();
  expect([client.socket._relayWsState(), time.waits()]).toEqual(['idle', []]);
  await client.ask['relay:pair-accept']({ code: phone.pairingCode() });
  await vi.waitFor(() => expect(time.waits()).toEqual([250]));
  const becomes = (state: string) => vi.waitFor(() => expect(client.socket._relayWsState()).toBe(state));
  return { ...client, ...time, phone, clock, becomes };
}

/**
 * The first `down` comes from the restart after pairing, which closes before it opens; a state
 * already told isn't told again.
 */
const [poke, live, down] = [['relay:poke'], ['relay:ws', { live: true }], ['relay:ws', { live: false }]];

test('wakes the page when another device writes, and after every gap', async () => {
  const { ask, end, waits, phone, becomes, events, socket } = await pairedComputer();
  end(250);
  expect(socket._relayWsState()).toBe('connecting');
  await becomes('open');
  expect([events, await ask['relay:status']()]).toMatchObject([[down, live, poke], { realtime: true }]);
  await phone.push([{ id: 'm1' }]);
  await vi.waitFor(() => expect(events).toHaveLength(4));
  expect(events[3]).toEqual(poke);

  relay.dropSockets();
  await becomes('idle');
  end(waits()[0]!);
  await becomes('open');
  expect(events.slice(4)).toEqual([down, live, poke]);

  expect(await ask['relay:unpair']()).toEqual({ ok: true });
  // The socket's own close event arrives later and must add neither an event nor a timer, since
  // that socket is no longer the current one.
  expect([events.slice(7), waits()]).toEqual([[down], []]);
  await vi.waitFor(() => expect(relay.openSockets(phone.account)).toBe(0));
  expect([events.length, waits()]).toEqual([8, []]);
});

test('opens as soon as the keystore gives the token', async () => {
  const { ask, socket: former, vault, dir } = testClient(relay);
  await ask['relay:register']({});
  former._closeRelaySocket();
  let isLocked = true;
  const locked = { ...vault, readSecret: (name: string) => (isLocked ? null : vault.readSecret(name)) };
  const { after, waits, end } = handTimers();
  const { open, socket } = testClient(relay, { dir, after, vault: locked });
  await open();
  // The account is on record but its token can't be read, so an attempt is planned instead of
  // given up.
  expect([socket._relayWsState(), waits().length]).toEqual(['idle', 1]);
  isLocked = false;
  end(waits()[0]!);
  await vi.waitFor(() => expect(socket._relayWsState()).toBe('open'));
});

test('a connection on which nothing comes back counts as dead after 75 seconds', async () => {
  const { end, clock, becomes, events, waits } = await pairedComputer();
  end(250);
  await becomes('open');
  const tick = () => {
    // The clock moves first, because the ping reads it to measure the silence.
    clock.now += 30_000;
    end(30_000);
  };
  // Four rounds make 120 seconds, more than the 75 allowed, so only the answers keep the
  // connection open.
  for (let i = 0; i < 4; i++) {
    tick();
    // The answer to the ping.
    await new Promise((done) => setTimeout(done, 50));
  }
  relay.silence();
  tick();
  tick();
  // Silence is 30 and then 60 seconds here, still under 75; the next tick finds 90 and ends the
  // connection.
  expect(events.at(-1)).toEqual(poke);
  tick();
  await becomes('idle');
  expect(events.at(-1)).toEqual(down);
  expect(waits()).toHaveLength(1);
});

test('knocks ever less often, and not at all once it is locked out', async () => {
  const { ask, end, waits, becomes, logged, access, socket } = await pairedComputer();
  relay.next('GET /v1/ws', { status: 503 }, 8);
  end(250);
  const seconds: number[] = [];
  for (let i = 0; i < 8; i++) {
    await becomes('idle');
    const [wait] = waits() as [number];
    // Rounding down removes the random part, which stays under a second. The wait doubles from 1
    // to 16, and 32 is cut to 30.
    seconds.push(Math.floor(wait / 1000));
    end(wait);
  }
  expect(seconds).toEqual([1, 2, 4, 8, 16, 30, 30, 30]);
  await becomes('open');

  // The first two refusals still leave a timer to end; after the third nothing is planned, and
  // even opening by hand does nothing.
  relay.next('GET /v1/ws', { status: 401 }, 3);
  relay.dropSockets();
  for (let i = 0; i < 3; i++) {
    await becomes('idle');
    end(waits()[0]!);
  }
  await vi.waitFor(() => expect(access._authLost()).not.toBeNull());
  await becomes('idle');
  socket._openRelaySocket();
  expect([waits(), socket._relayWsState()]).toEqual([[], 'idle']);
  expect(logged.at(-1)).toContain('refused with 401: this computer’s access was removed');

  await ask['relay:coparent-status']();
  // 250 is the wait of a restart, not of a further attempt, which takes at least a second.
  expect(waits()).toEqual([250]);
  expect(_relayWsUrl('https://relay.example/a//')).toBe('wss://relay.example/a/v1/ws');
});
