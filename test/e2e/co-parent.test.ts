import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import type { Config, Moment } from '../../src/shared/document';
import { startRelay } from '../../tools/relay/server';
import { launch, type App } from './app';

/** Stands in everything that must stay where it is. */
const SECRET = 'SECRET';
const school = { id: 'f-school', name: 'School', icon: '🎓', type: 'custom' };
const presents = { id: 'f-presents', name: `Presents ${SECRET}`, icon: '🎁', type: 'custom' };
const moment = (id: string, text: string, folderId: string | null): Moment => ({
  id,
  ts: '2026-02-03T08:00:00.000Z',
  addedAt: 1_770_000_000_000,
  type: 'moment',
  scope: 'shared',
  text,
  folderId,
});

test('two parents: one invites, the other joins and has all that is shared, until the access is taken back', async () => {
  const relay = await startRelay();
  onTestFinished(() => relay.close());
  const hers = await launch({
    relay,
    data: {
      config: {
        setupComplete: true,
        parentNames: { admin: 'Hannah' },
        folders: [school, presents],
        folderVisibility: { [school.id]: { visibility: 'custom' }, [presents.id]: { visibility: 'custom' } },
      },
      family: [{ id: 'k1', name: 'Ava', dob: '2019-03-02' }],
      events: [
        moment('m1', 'First day of school', school.id),
        moment('m2', `A bicycle ${SECRET}`, presents.id),
        moment('m3', 'At the sea', null),
      ],
      people: [{ id: 'p1', name: 'Nana Rosemary', relationship: 'grandparent' }],
    },
  });
  const her = hers.page;
  await her.getByText('synced · relay · live').waitFor();

  // She looks at what he will see, and shares one folder more.
  await her.locator('#nav-settings').click();
  await her.getByRole('button', { name: 'Invite co-parent' }).click();
  await her.getByText('they will see these 4 folders:').waitFor();
  await her.locator('.kept').getByRole('button', { name: 'School' }).click();
  await her.getByText('they will see these 5 folders:').waitFor();
  await her.getByLabel('Their email address').fill('ben@mail.example');
  await her.keyboard.press('Enter');
  await her.getByText('Invite emailed to ben@mail.example').waitFor();
  const accessCode = await her.locator('#cpCode').innerText();
  await her.getByRole('button', { name: 'Done' }).click();
  await her.getByText('An invite is waiting to be used.').waitFor();

  // He has nothing but the mail and what she tells him.
  const [mail] = relay.account().sent;
  const his = await launch({ relay });
  const him = his.page;
  await him.getByRole('button', { name: "I'm a co-parent" }).click();
  await him.locator('#joinInviteId').fill(/https:\S+\/join\/\S+/.exec(mail!.text)![0]);
  await him.locator('#joinAccessCode').pressSequentially(accessCode.toLowerCase());
  await him.keyboard.press('Enter');
  await him.getByText('Skip').click();
  await him.getByPlaceholder('Your first name').fill('Ben');
  await him.keyboard.press('Enter');
  await him.getByText('synced · relay · live').waitFor();

  await reopenSettings(her);
  await her.getByText('Ben’s computer has joined this family.').waitFor();
  expect(await her.getByRole('button', { name: /invite/i }).count()).toBe(0);
  await her.getByRole('button', { name: 'Send full copy' }).click();
  const texts = () => sorted(stored<Moment[]>(his, 'events').map(({ text = '' }) => text));
  await expect.poll(texts, { timeout: 40_000 }).toEqual(['At the sea', 'First day of school']);
  await expect
    .poll(() => stored<{ name: string }[]>(his, 'people').map(({ name }) => name))
    .toEqual(['Nana Rosemary']);
  expect(stored<Config>(his, 'config').folders).toContainEqual(expect.objectContaining(school));
  expect(everything(his)).not.toContain(SECRET);
  await him.locator('#nav-settings').click();
  await him.getByText('this computer is joined to the family account as co-parent').waitFor();
  await him.getByRole('button', { name: 'Enter new invite' }).waitFor();

  // A child that he adds is hers too.
  await him.locator('#sideKids').getByText('＋ Add a child').click();
  await him.getByPlaceholder('First name').fill('June');
  await him.getByRole('dialog').getByRole('button', { name: 'Save' }).click();
  await her.locator('#sideKids').getByText('June').waitFor();

  // Taken back: his computer keeps what it holds, gets nothing new, and says why.
  await her.getByRole('button', { name: 'Remove access…' }).click();
  await her.waitForTimeout(600);
  await her.getByRole('button', { name: 'Yes — lock their devices out' }).click();
  await her.getByText('✓ Access removed').waitFor();
  await her.getByRole('button', { name: 'Invite co-parent' }).waitFor();
  await her.locator('#nav-timeline').click();
  await her.locator('#tlCapture').click();
  await her.locator('.composer textarea').fill('Only for us now');
  await her.locator('[data-do="saveMoment"]').click();
  await her.getByText('Only for us now').first().waitFor();
  await him.getByText("This computer's access to the family account was removed").waitFor();
  expect(texts()).toEqual(['At the sea', 'First day of school']);
});

async function reopenSettings(page: Page): Promise<void> {
  await page.locator('#nav-timeline').click();
  await page.locator('#nav-settings').click();
}

function stored<Kept>({ dataDir }: App, key: string): Kept {
  return JSON.parse(readFileSync(join(dataDir, `${key}.json`), 'utf8')) as Kept;
}

function sorted(words: string[]): string[] {
  return words.toSorted((a, b) => a.localeCompare(b));
}

/** All records of that computer, in one text. */
function everything({ dataDir }: App): string {
  const files = readdirSync(dataDir).filter((name) => name.endsWith('.json'));
  return files.map((name) => readFileSync(join(dataDir, name), 'utf8')).join('\n');
}
