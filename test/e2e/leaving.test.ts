import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { samplePhoto } from '../../tools/sample-photos';
import { launch, said, sure, type App } from './app';
import { act, isLive, joinedBy, localRelay, phoneOf, SECRET, stored } from './family';

const timeout = 180_000;

test(
  'what lay in a computer-only folder stays here when the folder is deleted, here or on a phone, and no relative gets it',
  { timeout },
  async () => {
    const userData = mkdtempSync(join(tmpdir(), 'kh-leaving-'));
    onTestFinished(() => rmSync(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));
    const archive = join(userData, 'kinhaven-data', 'archive', 'photos', '2026');
    mkdirSync(archive, { recursive: true });
    const filed = await Promise.all(
      ['f_scans', 'f_papers'].map(async (folderId, i) => {
        const photo = join(archive, `${folderId}.jpg`);
        writeFileSync(photo, await samplePhoto('sea', i, { width: 800, height: 600 }));
        return {
          id: `in-${folderId}`,
          ts: new Date().toISOString(),
          text: `${SECRET} passport`,
          photo,
          folderId,
        };
      }),
    );
    const record = {
      type: 'health-record',
      hkind: 'illness',
      scope: 'private',
      ts: new Date().toISOString(),
      kidId: 'ava',
    };
    const relay = await localRelay();
    const hers = await launch({
      relay,
      userData,
      data: {
        config: {
          setupComplete: true,
          folders: [
            { id: 'f_scans', name: 'Scans', type: 'custom', icon: '📁' },
            { id: 'f_papers', name: 'Papers', type: 'custom', icon: '📁' },
          ],
          folderVisibility: { f_scans: { visibility: 'family' }, f_papers: { visibility: 'family' } },
          folderReach: { f_scans: 'local', f_papers: 'local' },
        },
        family: [{ id: 'ava', name: 'Ava', dob: '', notes: '' }],
        events: [
          ...filed,
          { ...record, id: 'h-here', title: `${SECRET} of a folder that stays`, folderId: 'f_scans' },
          { ...record, id: 'h-hers', title: 'For her own phones' },
        ],
      },
    });
    await isLive(hers);
    const phone = await phoneOf(hers, relay);
    const his = await joinedBy(hers, relay);
    const onPhones = async () => JSON.stringify(await phone.readSnapshot());
    await expect.poll(onPhones, { timeout: 30_000 }).toContain('For her own phones');

    const add = (words: string) =>
      act(hers.page, 'openComposer').then(() =>
        act(hers.page, 'saveMoment', {}, { '.composer textarea': words }),
      );

    await hers.page.locator('.sidebar').getByText('Scans').click();
    await hers.page.locator('.folder-card', { hasText: SECRET }).first().waitFor();
    await hers.page.locator('#mainview').getByRole('button', { name: 'Delete', exact: true }).last().click();
    await sure(hers.page);
    await said(hers.page, 'Folder deleted ✓ — what was in it stays on this computer');
    await phone.push([
      { id: 'gone', kind: 'folder-op', ts: Date.now(), folder: { id: 'f_papers', _deleted: true } },
    ]);
    await expect
      .poll(async () => (await stored(hers)).config.folders?.map(({ id }) => id))
      .not.toContain('f_papers');
    // Nothing of it is gone from her own timeline, and none of it is offered to relatives.
    await hers.page.click('#nav-timeline');
    const cards = hers.page.locator('#view-timeline .moment', { hasText: SECRET });
    await expect.poll(() => cards.count()).toBe(2);
    expect(await cards.getByText(/newsletter/i).count()).toBe(0);

    // All that waited has gone once this is there.
    await add('After all that');
    await expect
      .poll(async () => (await stored(his)).events.map(({ text }) => text))
      .toContain('After all that');
    await expect.poll(onPhones, { timeout: 30_000 }).toContain('After all that');
    await hers.restart();
    await isLive(hers);
    await add('After a restart');
    await expect
      .poll(async () => (await stored(his)).events.map(({ text }) => text))
      .toContain('After a restart');
    await expect.poll(onPhones, { timeout: 30_000 }).toContain('After a restart');

    expect(await leakedTo(his)).toEqual([]);
    expect(await onPhones()).not.toContain(SECRET);
    expect(JSON.stringify((await phone.pull()).items)).not.toContain(SECRET);
    expect((await phone.listMedia()).eventIds.filter((id) => /f_scans|f_papers|h-/.test(id))).toEqual([]);
    expect((await stored(hers)).events.filter(({ folderId }) => folderId).map(({ id }) => id)).toEqual([
      ...filed.map(({ id }) => id),
      'h-here',
    ]);
  },
);

test('a newsletter that was laid out goes without what has been kept back since, and says so', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'kh-leaving-'));
  onTestFinished(() => rmSync(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));
  const archive = join(userData, 'kinhaven-data', 'archive', 'photos', '2026');
  mkdirSync(archive, { recursive: true });
  const events = await Promise.all(
    (['sea', 'hills'] as const).map(async (scene, i) => {
      const photo = join(archive, `${scene}.jpg`);
      writeFileSync(photo, await samplePhoto(scene, i, { width: 800, height: 600 }));
      return { id: scene, ts: new Date().toISOString(), kidId: 'ava', text: `Day at the ${scene}`, photo };
    }),
  );
  const relay = await localRelay();
  const app = await launch({
    relay,
    userData,
    data: {
      config: {
        setupComplete: true,
        folders: [{ id: 'f_here', name: 'Only here', type: 'custom', icon: '📁' }],
        folderReach: { f_here: 'local' },
      },
      family: [{ id: 'ava', name: 'Ava', dob: '', notes: '' }],
      people: [{ id: 'nana', name: 'Nana', email: 'nana@mail.example', canReceive: true }],
      events,
    },
  });
  const { page } = app;
  await isLive(app);
  const phone = await phoneOf(app, relay);
  await page.click('#nav-newsletter');
  await page.click('#nlGo');
  await page.locator('#nlcap1').waitFor();

  const keepHere = async (words: string) => {
    await page.click('#nav-timeline');
    const card = page.locator('.moment', { hasText: words });
    await card.getByText(/newsletter/i).waitFor();
    await card.getByText('📁 Save to…').click();
    await page.locator('.folder-choices').getByText('Only here').click();
    await said(page, 'Saved to 📁 Only here ✓');
    await expect.poll(() => card.getByText(/newsletter/i).count()).toBe(0);
  };
  await keepHere('Day at the hills');

  await page.click('#nav-newsletter');
  await page.getByRole('button', { name: '📤 Publish', exact: true }).last().click();
  await page.getByRole('button', { name: '📤 Publish now', exact: true }).click();
  await said(page, '✓ Sent to 1 recipient · 1 moment left out: deleted, made private or taken out since');
  const mails = JSON.stringify(relay.account().sent);
  expect([mails.includes('Day at the sea'), mails.includes('Day at the hills')]).toEqual([true, false]);

  // The phones keep the issue, but not what is kept from them since.
  const onPhones = async () => JSON.stringify((await phone.readSnapshot())?.['newsletters']);
  await expect.poll(onPhones, { timeout: 30_000 }).toContain('Day at the sea');
  await keepHere('Day at the sea');
  await expect.poll(onPhones, { timeout: 30_000 }).not.toContain('Day at the sea');
  expect(await onPhones()).toContain('The Family');
});

async function leakedTo(his: App): Promise<string[]> {
  const { events } = await stored(his);
  return events.filter((moment) => JSON.stringify(moment).includes(SECRET)).map(({ id }) => id);
}
