// A relay for the tests of a file, and a family that is new for each of them: both are there for whoever imports them.

import { afterAll, beforeAll, beforeEach } from 'vitest';
import { createFamily, type Phone } from '../../../tools/phone';
import { startRelay, type LocalRelay } from '../../../tools/relay/server';

export let relay: LocalRelay;
/** The family's, with its authority. */
export let phone: Phone;

beforeAll(async () => void (relay = await startRelay()));
beforeEach(async () => {
  relay.behave();
  await newFamily();
});
afterAll(() => relay.close());

/** From then on `phone` is that of another family. */
export async function newFamily(): Promise<void> {
  phone = await createFamily(relay);
}

/** What has reached the phone since it looked last. */
export async function arrived() {
  const { items, ids } = await phone.pull();
  await phone.acknowledge(ids);
  return items;
}
