import { expect, test } from 'vitest';
import { launch, type App } from './app';
import { act, isLive, localRelay, phoneOf, stored } from './family';

const data = {
  config: { setupComplete: true, parentNames: { admin: 'Hannah' } },
  family: [{ id: 'k1', name: 'Ava', dob: '2019-03-02' }],
  events: [{ id: 'm1', ts: '2026-02-03T08:00:00.000Z', type: 'moment', text: 'At the sea' }],
};
const lost = { cutAnswerAt: 0 };

test(
  'an account ends, changes its code and begins anew, whichever answers are lost on the way',
  { timeout: 240_000 },
  async () => {
    const relay = await localRelay();
    const hers = await launch({ relay, data });
    await isLive(hers);
    const phone = await phoneOf(hers, relay);
    const second = await launch({ relay, data });
    await isLive(second);
    await act(second.page, 'enterFamilyCode');
    await second.page.locator('#syncRelayPaste').fill(phone.pairingCode());
    await second.page.keyboard.press('Enter');
    // It has an account of its own already.
    await second.page.getByRole('button', { name: 'My own family’s' }).click();
    await expect.poll(async () => (await stored(second)).config.accountId).toBe(phone.account);
    await act(second.page, 'closeSync');

    // Her other computer is locked out with all others, and comes back by the code that this one shows.
    await changeCode(hers);
    await expect.poll(() => phone.call('GET', '/v1/devices').then(({ status }) => status)).toBe(401);
    await second.page.getByRole('button', { name: 'Enter a pairing code' }).click({ timeout: 60_000 });
    expect(await second.page.evaluate(() => kinhaven.relay.pairGenerate())).toMatchObject({ ok: false });
    await second.page.locator('#syncRelayPaste').fill(phone.pairingCode());
    await second.page.keyboard.press('Enter');
    await second.page.getByText('That code no longer opens').waitFor();
    await hers.page.locator('#phoneVeil').getByRole('button', { name: 'Done' }).click();
    const code = await hers.page.evaluate(() => kinhaven.relay.pairGenerate());
    await second.page.locator('#syncRelayPaste').fill(code.ok ? code.code : '');
    await second.page.keyboard.press('Enter');
    await isLive(second);
    expect((await stored(second)).config.isCoParent).not.toBe(true);

    // Nobody has the new code: what is here goes on in a new account.
    relay.next('POST /v1/account/rotate', lost);
    await changeCode(hers);
    await hers.page.getByRole('button', { name: 'OK', exact: true }).click();
    await hers.page.locator('#discTitle').getByText('new access code').waitFor();
    await hers.page.getByRole('button', { name: 'start my own Kinhaven' }).click();
    await hers.page.getByRole('button', { name: 'Create my Kinhaven' }).click();
    await hers.page.getByPlaceholder('CREATE').fill('create');
    await hers.page.keyboard.press('Enter');
    await hers.page.getByText("you're the admin").waitFor();
    await isLive(hers);
    expect(await stored(hers)).toMatchObject({ ...data, config: { parentNames: { admin: 'Hannah' } } });

    // Deleted, though the relay's word of it never came; the next start raises no alarm.
    const { accountId } = (await stored(hers)).config;
    relay.next('POST /v1/account/delete', lost);
    await hers.page.locator('#nav-settings').click();
    await hers.page.getByRole('button', { name: 'Delete my account…' }).click();
    await hers.page.getByPlaceholder('DELETE').fill('DELETE');
    await hers.page.keyboard.press('Enter');
    await hers.page.getByText('Your family account has been deleted.').first().waitFor();
    await hers.page.getByRole('button', { name: 'OK', exact: true }).click();
    await hers.restart();
    await hers.page.getByText('not synced').waitFor();
    expect(await hers.page.locator('#s-main.active').count()).toBe(1);
    await act(hers.page, 'openSync');
    await hers.page.getByRole('button', { name: 'Turn on Sync' }).click();
    await isLive(hers);
    expect((await stored(hers)).config.accountId).not.toBe(accountId);
  },
);

async function changeCode({ page }: App): Promise<void> {
  await act(page, 'changeFamilyKey');
  await page.locator('.dialog').getByRole('button', { name: 'Change access code' }).click();
}
