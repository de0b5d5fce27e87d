import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import type { Config } from '../../src/shared/document';
import { createFamily, type NewInvite } from '../../tools/phone';
import { startRelay } from '../../tools/relay/server';
import { launch, spawnHost, type App } from './app';
import { act } from './family';

const children = [
  { id: 'k1', name: 'Ava', dob: '2019-03-02' },
  { id: 'k2', name: 'Theo', dob: '2021-08-14' },
];
const beach = { id: 'f-beach', name: 'Beach house', icon: '🏖️', type: 'custom' };

async function family() {
  const relay = await startRelay();
  onTestFinished(() => relay.close());
  return { relay, phone: await createFamily(relay, { children }) };
}

test('a co-parent joins through the door of the welcome screen, after everything that can go wrong', async () => {
  const { relay, phone } = await family();
  const { page, ...app } = await launch({ relay });
  const cards = page.locator('#welcomeDeckRow .fcard');
  await expect.poll(() => cards.count()).toBe(9);
  await cards.first().getByText('Learn more →').click();
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('← Back');
  await page.getByRole('button', { name: "I'm a co-parent" }).click();
  const problem = page.locator('#s-join-family [role=alert]');
  const tried = async (invite: string, code: string, answer: string) => {
    await enter(page, invite, code);
    await expect.poll(() => problem.textContent()).toBe(answer);
    await page.getByRole('button', { name: 'Join family' }).waitFor();
  };

  const invite = await phone.invite('coparent', [beach]);
  await tried('abc123', '', 'Paste the invite link from your email');
  await tried(invite.joinUrl, '', 'Enter the access code your co-parent gave you');
  await tried(invite.joinUrl, 'abcd', 'The access code should be 10 characters');
  await tried(invite.joinUrl, 'AAAA-AAA-AAA', 'That access code didn’t match. Check it and try again.');
  await tried('0'.repeat(32), invite.accessCode, 'This invite has expired or was already used');
  relay.next('GET /v1/invite/*', { cutAnswerAt: 0 });
  await enter(page, invite.joinUrl, invite.accessCode);
  await expect.poll(() => problem.textContent()).toMatch(/^Your family’s relay can’t be reached/);
  expect(stored<Config>(app, 'config').setupComplete).toBeUndefined();

  // As a parent types it who heard it on the phone.
  await enter(
    page,
    invite.joinUrl,
    invite.accessCode.toLowerCase().replaceAll('-', ' ').replaceAll('0', 'o'),
  );
  const card = (title: string) => page.getByRole('heading', { name: title }).waitFor();
  await card('Welcome to the family');
  await page.getByText('Next →').click();
  await card("You're a full contributor");
  await page.getByRole('button', { name: '← Back' }).click();
  await card('Welcome to the family');
  await page.getByText('Skip').click();
  await page.getByPlaceholder('Your first name').fill('  Sam Miller ');
  await page.getByRole('button', { name: 'Save' }).click();
  await page.locator('#s-main.active .sidebar').getByText('Beach house').waitFor();
  await expect
    .poll(() => stored<Config>(app, 'config'))
    .toMatchObject({
      setupComplete: true,
      isCoParent: true,
      archiveMachine: false,
      accountId: phone.account,
      tourSeen: true,
      parentNames: { coparent: 'Sam' },
    });
  await expect.poll(() => stored(app, 'listOps')).toMatchObject([{ kind: 'names-op', coparent: 'Sam' }]);
  expect(stored(app, 'family')).toEqual(children.map(({ id, name }) => ({ id, name })));
  // The welcome screen had that button, too.
  await act(page, 'switchView', { view: 'data' });
  await page.locator('#view-data').getByText('Restore from a backup…').click();
  await page.getByText('Click again to choose the backup folder.').waitFor();

  // The invite is spent, for every other computer too.
  const other = await launch({ relay, args: [`kinhaven://join?invite=${invite.inviteId}`] });
  await other.page.locator('#s-join-family.active').waitFor();
  await other.page.locator('#joinAccessCode').fill(invite.accessCode);
  await other.page.getByRole('button', { name: 'Join family' }).click();
  await other.page.getByText('This invite has expired or was already used').waitFor();
  await other.page.getByRole('button', { name: '← back' }).click();
  await other.page.locator('#s-welcome.active').waitFor();
});

test('an archive invite counts whatever door was taken, and a re-join keeps what is here', async () => {
  const { relay, phone } = await family();
  const app = await launch({ relay });
  const { page } = app;
  await page.getByRole('button', { name: "I'm a co-parent" }).click();
  await accept(page, await phone.invite('archive'));
  await page.getByText('That is a “Connect your computer” invite').waitFor();
  await page.getByRole('button', { name: 'OK' }).click();
  await page.getByRole('heading', { name: 'Welcome home' }).waitFor();
  await page.getByText('Next →').click();
  await page.getByText('Start exploring →').click();
  expect(await page.getByPlaceholder('Your first name').count()).toBe(0);
  expect(stored(app, 'config')).toMatchObject({ isCoParent: false, archiveMachine: true });

  const held = children.map((child) => ({ ...child, notes: 'Allergic to nuts' }));
  const moments = [{ id: 'm1', ts: '2026-02-03T08:00:00.000Z', type: 'first', text: 'First day of school' }];
  await page.evaluate(
    async (records) => {
      for (const [key, value] of Object.entries(records)) await kinhaven.storage.set(key, value);
    },
    { family: held, events: moments },
  );
  await app.restart();
  await app.page.locator('#s-main.active').waitFor();

  // The link arrives from a second launch; the door is the one for this computer.
  const again = await phone.invite('archive');
  const second = spawnHost(app.userData, {
    args: [`kinhaven://join?invite=${again.inviteId.toUpperCase()}`],
  });
  expect(await once(second, 'exit')).toEqual([0, null]);
  await app.page.getByText('Connect this computer to').waitFor();
  await expect.poll(() => app.page.evaluate(() => document.activeElement?.id)).toBe('joinAccessCode');
  await app.page.keyboard.type(again.accessCode);
  await app.page.keyboard.press('Enter');
  await app.page.getByPlaceholder('SWITCH').fill('SWITCHED');
  await app.page.keyboard.press('Enter');
  await app.page.getByText('Nothing changed — you need to type SWITCH exactly.').waitFor();
  await app.page.getByRole('button', { name: 'Connect this computer' }).click();
  await app.page.getByPlaceholder('SWITCH').fill('switch ');
  await app.page.keyboard.press('Enter');
  await app.page.getByText("Reconnected ✓ — this computer is your family's archive again.").waitFor();
  expect([stored(app, 'family'), stored(app, 'events')]).toEqual([held, moments]);
  expect(await app.page.locator('#tour.show').count()).toBe(0);
});

test('a joined computer starts a family of its own with everything that it holds', async () => {
  const { relay, phone } = await family();
  const app = await launch({ relay });
  const { page } = app;
  await page.getByRole('button', { name: "I'm a co-parent" }).click();
  await accept(page, await phone.invite('coparent', [beach]));
  await page.getByText('Skip').click();
  await page.getByPlaceholder('Your first name').fill('Ben');
  await page.keyboard.press('Enter');
  await phone.push([
    { id: 'names', kind: 'names-op', admin: 'Hannah', ts: Date.now() },
    { id: 'm1', ts: '2026-02-03T08:00:00.000Z', type: 'moment', text: 'At the sea' },
  ]);
  await expect
    .poll(() => stored<Config>(app, 'config').parentNames, { timeout: 20_000 })
    .toEqual({
      admin: 'Hannah',
      coparent: 'Ben',
    });
  await expect.poll(() => stored(app, 'events')).toMatchObject([{ id: 'm1', _role: 'admin' }]);

  // The other parent takes this computer's access away: three refusals, and it says so by itself.
  await phone.call('POST', '/v1/coparent/revoke', {});
  await page.evaluate(async () => {
    for (let i = 0; i < 3; i++) await kinhaven.relay.pull();
  });
  await page.getByText('Continue on my own — start my own Kinhaven').click({ timeout: 45_000 });
  relay.next('POST /v1/register', { status: 503 });
  const create = async () => {
    await page.getByRole('button', { name: 'Create my Kinhaven' }).click();
    await page.getByPlaceholder('CREATE').fill('create');
    await page.keyboard.press('Enter');
  };
  await create();
  await page.getByText('Couldn’t set up the new account: Relay rejected register (503)').waitFor();
  expect(stored(app, 'config')).toMatchObject({ isCoParent: true, accountId: phone.account });

  await create();
  await page.getByText("✓ This is your own Kinhaven now — you're the admin").waitFor();
  const config = stored<Config>(app, 'config');
  expect(config).toMatchObject({ isCoParent: false, archiveMachine: false, coParentAccess: null });
  // He is the one who leads this family, in name too.
  expect(config.parentNames).toEqual({ admin: 'Ben', coparent: 'Hannah' });
  expect(stored(app, 'events')).toMatchObject([{ id: 'm1', _role: 'coparent' }]);
  expect(config.accountId).toBe(relay.account().id);
  expect(config.accountId).not.toBe(phone.account);
  expect(config.folders).toContainEqual(expect.objectContaining(beach));
  await app.restart();
  await app.page.locator('#s-main.active').waitFor();
});

async function enter(page: Page, invite: string, code: string): Promise<void> {
  await page.locator('#joinInviteId').fill(invite);
  await page.locator('#joinAccessCode').fill(code);
  await page.locator('#joinSubmitBtn').click();
}

function accept(page: Page, { joinUrl, accessCode }: NewInvite): Promise<void> {
  return enter(page, joinUrl, accessCode);
}

function stored<Kept>({ dataDir }: Pick<App, 'dataDir'>, key: string): Kept {
  return JSON.parse(readFileSync(join(dataDir, `${key}.json`), 'utf8')) as Kept;
}
