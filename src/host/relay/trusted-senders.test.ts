/*
 * Runs the two channels of a computer's client against a local relay started for this test alone.
 * Before registration reading gives null, afterwards the relay's own list.
 */
import { expect, onTestFinished, test } from 'vitest';
import { startRelay } from '../../../tools/relay/server';
import { testClient } from './test-computer';

test('the trusted senders are the relay’s own list, or nothing when it doesn’t answer', async () => {
  const relay = await startRelay();
  onTestFinished(() => relay.close());
  const { ask } = testClient(relay);
  expect(await ask['relay:allowlist']()).toBeNull();
  await ask['relay:register']({});
  expect(await ask['relay:allowlist']()).toEqual({ allow: [] });

  await relay.receive({ from: 'gran@example.com' });
  const allow = ['gran@example.com', 'office@oakfield.example'];
  expect(await ask['relay:allowlist-set'](allow)).toEqual({ allow });
  expect(relay.account().turnedAway.size).toBe(0);
  expect(await ask['relay:allowlist']()).toEqual({ allow });

  // The relay turns this entry down, and the list set before stays, as the last line checks.
  expect(await ask['relay:allowlist-set'](['nobody'])).toBeNull();
  // Both come with status 200, so success alone doesn't count: `allow` must be an array.
  for (const body of ['<html>', { allow: 'all' }]) {
    relay.next('GET /v1/email/allowlist', { status: 200, body });
    expect(await ask['relay:allowlist']()).toBeNull();
  }
  expect(relay.account().allow).toEqual(allow);
});
