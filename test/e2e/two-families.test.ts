import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { Moment } from '../../src/shared/document';
import { createFamily } from '../../tools/phone';
import { launch, type App } from './app';
import { act, isLive, localRelay, phoneOf, stored } from './family';

/** Stands in all that belongs to her own family. */
const HERS = 'of the Millers';
/** Stands in all that belongs to the other one. */
const THEIRS = 'of the Bakers';

const moment = (id: string, text: string): Moment => ({
  id,
  ts: '2026-02-03T08:00:00.000Z',
  addedAt: 1_770_000_000_000,
  type: 'moment',
  scope: 'shared',
  text,
});

test(
  'who joins another family leaves her own whole on her computer, and finds it again',
  { timeout: 240_000 },
  async () => {
    const relay = await localRelay();
    const hers = await launch({
      relay,
      data: {
        config: { setupComplete: true, parentNames: { admin: 'Hannah' } },
        family: [{ id: 'k1', name: 'Ava', dob: '2019-03-02', notes: `Allergic to nuts ${HERS}` }],
        events: [moment('m1', `First day of school ${HERS}`), moment('m2', `At the sea ${HERS}`)],
        people: [{ id: 'p1', name: `Nana ${HERS}` }],
      },
    });
    await isLive(hers);
    const phone = await phoneOf(hers, relay);
    await expect.poll(async () => JSON.stringify(await phone.readSnapshot())).toContain('At the sea');
    const before = await stored(hers);

    const theirs = await createFamily(relay, { children: [{ id: 'b1', name: `Tim ${THEIRS}`, dob: '' }] });
    await theirs.push([{ ...moment('b2', `A new swing ${THEIRS}`) }]);
    const { joinUrl, accessCode } = await theirs.invite('coparent');
    await act(hers.page, 'openJoinDoor', { door: 'coparent' });
    await hers.page.locator('#joinInviteId').fill(joinUrl);
    await hers.page.locator('#joinAccessCode').fill(accessCode);
    await hers.page.locator('#joinSubmitBtn').click();
    await hers.page.getByText('it comes back when you return').waitFor();
    await hers.page.getByPlaceholder('SWITCH').fill('switch');
    await hers.page.keyboard.press('Enter');
    await hers.reopened();

    await hers.page.getByText('Skip').click();
    await hers.page.getByPlaceholder('Your first name').fill('Hannah');
    await hers.page.keyboard.press('Enter');
    await isLive(hers);
    expect(records(hers)).not.toContain(HERS);
    expect(await stored(hers)).toMatchObject({ config: { isCoParent: true }, family: [{ id: 'b1' }] });
    await add(hers.page, `A cake ${THEIRS}`);
    const got = async () => JSON.stringify((await theirs.pull()).items);
    await expect.poll(got).toContain('A cake');
    expect(await got()).not.toContain(HERS);

    // Home again, by the code of her own phone.
    await act(hers.page, 'enterFamilyCode');
    await hers.page.locator('#syncRelayPaste').fill(phone.pairingCode());
    await hers.page.keyboard.press('Enter');
    await hers.page.getByRole('button', { name: 'Go to that family' }).click();
    await hers.reopened();
    await isLive(hers);
    expect(records(hers)).not.toContain(THEIRS);
    const after = await stored(hers);
    for (const key of ['family', 'events', 'people'] as const) expect(after[key]).toEqual(before[key]);
    expect([!!after.config.isCoParent, after.config.accountId]).toEqual([false, phone.account]);
    await add(hers.page, `Back home ${HERS}`);
    await expect.poll(async () => JSON.stringify(await phone.readSnapshot())).toContain('Back home');
    expect(JSON.stringify(await phone.readSnapshot())).not.toContain(THEIRS);
  },
);

async function add(page: Page, words: string): Promise<void> {
  await act(page, 'openComposer');
  await act(page, 'saveMoment', {}, { '.composer textarea': words });
}

/** All records of the family that the app shows, in one text. */
function records({ dataDir }: App): string {
  const files = readdirSync(dataDir).filter((name) => name.endsWith('.json'));
  return files.map((name) => readFileSync(join(dataDir, name), 'utf8')).join('\n');
}
