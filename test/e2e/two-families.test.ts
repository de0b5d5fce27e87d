import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Moment } from '../../src/shared/document';
import { createFamily, type NewInvite, type Phone } from '../../tools/phone';
import type { LocalRelay } from '../../tools/relay/server';
import { launch, type App } from './app';
import { act, isLive, joinedBy, localRelay, phoneOf, sorted, stored } from './family';

/** They stand in all that belongs to her own family, and in all of the other one. */
const [HERS, THEIRS] = ['of the Millers', 'of the Bakers'];

test(
  'who joins another family leaves her own whole on her computer, and finds it again',
  { timeout: 300_000 },
  async () => {
    const relay = await localRelay();
    const hers = await familyWith(relay, { id: 'k1', name: 'Ava', dob: '', notes: '' }, [
      `First steps ${HERS}`,
      `At the sea ${HERS}`,
    ]);
    const phone = await phoneOf(hers, relay);
    const his = await joinedBy(hers, relay);
    await expect.poll(() => texts(his), { timeout: 40_000 }).toHaveLength(2);
    const theirs = await familyWith(relay, { id: 'b1', name: 'Tim' }, [`A new swing ${THEIRS}`]);
    const theirPhone = await phoneOf(theirs, relay);

    await switchTo(hers, theirPhone);
    await isLive(hers);
    await theirs.restart();
    await expect.poll(() => texts(hers), { timeout: 40_000 }).toEqual([`A new swing ${THEIRS}`]);
    await add(hers, `A cake ${THEIRS}`);
    await expect.poll(() => texts(theirs), { timeout: 40_000 }).toHaveLength(2);
    // Life at home goes on.
    await add(his, `A tooth ${HERS}`);
    await phone.push([{ ...moment(`On the phone ${HERS}`) }]);

    // Their only computer breaks. Hers alone can give the new one its copy, and gives nothing else.
    await theirs.close();
    const fresh = await launch({ relay });
    await fresh.page.evaluate((code) => kinhaven.relay.pairAccept(code), theirPhone.pairingCode());
    await fresh.restart();
    await isLive(fresh);
    await fresh.page.evaluate(() => kinhaven.relay.seedRequest());
    await hers.page.reload();
    await expect.poll(() => texts(fresh), { timeout: 60_000 }).toEqual(await texts(hers));
    expect(records(fresh) + JSON.stringify(await theirPhone.pull())).not.toContain(HERS);

    // Home again, by the code of her own phone: as if she had never left.
    await act(hers.page, 'enterFamilyCode');
    await hers.page.locator('#syncRelayPaste').fill(phone.pairingCode());
    await hers.page.keyboard.press('Enter');
    await hers.page.getByRole('button', { name: 'Go to that family' }).click();
    await hers.reopened();
    await isLive(hers);
    await expect.poll(() => texts(hers), { timeout: 40_000 }).toHaveLength(4);
    await add(hers, `Back home ${HERS}`);
    await expect.poll(() => texts(his), { timeout: 40_000 }).toEqual(await texts(hers));
    await expect.poll(async () => JSON.stringify(await phone.readSnapshot())).toContain('Back home');
    expect(records(hers) + records(his) + JSON.stringify(await phone.readSnapshot())).not.toContain(THEIRS);
    expect((await stored(hers)).config.isCoParent).not.toBe(true);

    // Either family is one press away, also where no phone shows a code.
    await hers.page.locator('#nav-settings').click();
    await hers.page.getByRole('button', { name: 'Return to the family of Tim' }).click();
    await hers.page.getByRole('button', { name: 'Return', exact: true }).click();
    await hers.reopened();
    await isLive(hers);
    expect(await texts(hers)).toEqual([`A cake ${THEIRS}`, `A new swing ${THEIRS}`]);
    // Parents who have parted have the same children: what tells their families apart is whose they are.
    await hers.page.locator('#nav-settings').click();
    await hers.page.getByRole('button', { name: /^Return to your own Kinhaven/ }).waitFor();
  },
);

test(
  'who is invited to the new account of the same family brings along what was written meanwhile',
  { timeout: 180_000 },
  async () => {
    const relay = await localRelay();
    const hers = await familyWith(relay, { id: 'k1', name: 'Ava', dob: '', notes: '' }, ['At the sea']);
    const his = await joinedBy(hers, relay);
    await expect.poll(() => texts(his), { timeout: 40_000 }).toEqual(['At the sea']);
    await hers.page.evaluate(() => kinhaven.relay.deleteAccount());
    await his.page.getByText('Not now').click({ timeout: 60_000 });
    await add(his, 'While he was shut out');
    await hers.page.evaluate(() => kinhaven.relay.register());
    await hers.restart();
    await isLive(hers);

    const invite = await hers.page.evaluate(() => kinhaven.relay.inviteGenerate(null));
    if (!invite.ok) throw new Error(invite.error);
    await enterInvite(his, invite);
    await his.page.getByText('Reconnected ✓').waitFor();
    await his.page.getByRole('button', { name: 'OK', exact: true }).click();
    await expect
      .poll(() => texts(hers), { timeout: 60_000 })
      .toEqual(['At the sea', 'While he was shut out']);

    // Another family's invite names no child of his: he is asked before anything makes way.
    await enterInvite(his, await (await createFamily(relay)).invite('coparent'));
    await his.page.getByText('another family than the one that is open here').waitFor();
    await his.page.getByRole('button', { name: 'Cancel' }).click();
    expect(await texts(his)).toHaveLength(2);
  },
);

test(
  'parents who have parted keep their families apart, though the child is the same',
  { timeout: 400_000 },
  async () => {
    const relay = await localRelay();
    const ava = { id: 'k1', name: 'Ava', dob: '' };
    const children = [ava];
    const own = await createFamily(relay, { children });
    const hers = await launch({
      relay,
      data: {
        config: { setupComplete: true, archiveMachine: true, parentNames: { admin: 'Hannah' } },
        family: [ava],
        events: [moment(`At the sea ${HERS}`)],
      },
    });
    const say = async (answer: string) => {
      await hers.page.getByText('Whose Kinhaven is that?').waitFor();
      await hers.page.getByRole('button', { name: answer, exact: true }).click();
    };
    const enterCode = async (phone: Phone, answer: string) => {
      await act(hers.page, 'enterFamilyCode');
      await hers.page.locator('#syncRelayPaste').fill(phone.pairingCode());
      await hers.page.keyboard.press('Enter');
      await say(answer);
    };
    const home = async () => {
      await hers.page.locator('#nav-settings').click();
      await hers.page.getByRole('button', { name: 'Return to your own Kinhaven (Ava)' }).click();
      await hers.page.getByRole('button', { name: 'Return', exact: true }).click();
      await hers.reopened();
      await isLive(hers);
      expect(await texts(hers)).toEqual([`At the sea ${HERS}`]);
    };
    // What kind of invite it is nobody knows before it is opened.
    const enterArchiveInvite = async (phone: Phone, answer: string) => {
      await enterInvite(hers, await phone.invite('archive'));
      await hers.page.getByPlaceholder('SWITCH').fill('switch');
      await hers.page.keyboard.press('Enter');
      await say(answer);
      await hers.page.getByText('That is a “Connect your computer” invite').waitFor();
      await hers.page.getByRole('button', { name: 'OK', exact: true }).click();
    };
    await enterArchiveInvite(own, 'My own family’s');
    await hers.page.getByText('Reconnected ✓').waitFor();
    await hers.page.getByRole('button', { name: 'OK', exact: true }).click();
    expect(await texts(hers)).toHaveLength(1);

    // Whichever way he lets her in, nothing of her family comes along.
    const his = [
      await createFamily(relay, { children }),
      await createFamily(relay, { children }),
      await createFamily(relay, { children }),
    ] as const;
    await switchTo(hers, his[0]);
    await isLive(hers);
    expect(await texts(hers)).toEqual([]);
    await home();
    await enterArchiveInvite(his[2], 'Somebody else’s');
    await hers.reopened();
    await hers.page.getByText('Skip').click();
    await isLive(hers);
    expect(await texts(hers)).toEqual([]);
    await home();
    await enterCode(his[1], 'Cancel');
    await enterCode(his[1], 'Somebody else’s');
    await hers.reopened();
    await isLive(hers);
    expect(await texts(hers)).toEqual([]);
    for (const phone of his) expect(JSON.stringify(await phone.pull())).not.toContain(HERS);

    // Her own phone begins anew meanwhile. Her own family follows it, and nothing of his comes along.
    await his[1].push([{ ...moment(`A new swing ${THEIRS}`) }]);
    await expect.poll(() => texts(hers), { timeout: 40_000 }).toHaveLength(1);
    const next = await createFamily(relay, { children });
    await enterCode(next, 'My own family’s');
    await hers.reopened();
    await isLive(hers);
    expect(await texts(hers)).toEqual([`At the sea ${HERS}`]);
    await expect
      .poll(async () => JSON.stringify(await next.readSnapshot()), { timeout: 40_000 })
      .toContain(HERS);
    expect(JSON.stringify([await next.readSnapshot(), await next.pull()])).not.toContain(THEIRS);

    // And once more, on another relay.
    const anew = await createFamily(await localRelay(), { children });
    await enterCode(anew, 'Somebody else’s');
    await hers.reopened();
    await isLive(hers);
    await anew.push([{ ...moment('On the phone') }]);
    await expect.poll(() => texts(hers), { timeout: 40_000 }).toEqual(['On the phone']);
    await expect
      .poll(async () => JSON.stringify(await anew.readSnapshot()), { timeout: 40_000 })
      .toContain('On the phone');
    await home();
    await enterCode(anew, 'My own family’s');
    const account = () => hers.page.evaluate(async () => (await kinhaven.relay.status()).account);
    await expect.poll(account).toBe(anew.account);
    await isLive(hers);
    await expect
      .poll(() => texts(hers), { timeout: 40_000 })
      .toEqual(sorted([`At the sea ${HERS}`, 'On the phone']));
    const left = await hers.page.evaluate(() => kinhaven.relay.leftFamilies());
    expect(left.map((family) => family.account)).toContain(anew.account);
  },
);

async function familyWith(relay: LocalRelay, child: object, words: string[]): Promise<App> {
  const config = { setupComplete: true, parentNames: { admin: 'Hannah' } };
  const app = await launch({ relay, data: { config, family: [child], events: words.map(moment) } });
  await isLive(app);
  return app;
}

/** By the invite of that family's phone, as a parent does it whose computer has a family already. */
async function switchTo(app: App, phone: Phone): Promise<void> {
  await enterInvite(app, await phone.invite('coparent'));
  await app.page.getByText('it comes back when you return').waitFor();
  await app.page.getByPlaceholder('SWITCH').fill('switch');
  await app.page.keyboard.press('Enter');
  await app.reopened();
  await app.page.getByText('Skip').click();
  await app.page.getByPlaceholder('Your first name').fill('Hannah');
  await app.page.keyboard.press('Enter');
}

async function enterInvite({ page }: App, invite: Pick<NewInvite, 'joinUrl' | 'accessCode'>): Promise<void> {
  await act(page, 'openJoinDoor', { door: 'coparent' });
  await page.locator('#joinInviteId').fill(invite.joinUrl);
  await page.locator('#joinAccessCode').fill(invite.accessCode);
  await page.locator('#joinSubmitBtn').click();
}

function moment(text: string): Moment {
  return { id: text, ts: '2026-02-03T08:00:00.000Z', addedAt: 1_770_000_000_000, type: 'moment', text };
}

async function add({ page }: App, words: string): Promise<void> {
  await act(page, 'openComposer');
  await act(page, 'saveMoment', {}, { '.composer textarea': words });
}

async function texts(app: App): Promise<string[]> {
  return sorted((await stored(app)).events.map(({ text = '' }) => text));
}

/** All records of the family that the app shows, in one text. */
function records({ dataDir }: App): string {
  const files = readdirSync(dataDir).filter((name) => name.endsWith('.json'));
  return files.map((name) => readFileSync(join(dataDir, name), 'utf8')).join('\n');
}
