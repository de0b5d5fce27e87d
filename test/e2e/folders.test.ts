import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { Config, Moment, QueuedOp } from '../../src/shared/document';
import { press } from '../../tools/demo-computer';
import { samplePhoto } from '../../tools/sample-photos';
import { launch, said, sure, type App } from './app';

const records = {
  config: { setupComplete: true },
  family: [{ id: 'k1', name: 'Mia', dob: '2019-04-02' }],
  events: [
    {
      id: 'm1',
      ts: '2026-02-03T08:00:00.000Z',
      addedAt: Date.UTC(2026, 1, 3),
      kidId: 'k1',
      type: 'first',
      text: 'First day of school',
      scope: 'shared',
      video: null,
      photo: 'data:image/gif;base64,R0lGODlhAQABAAAAACw=',
    },
  ],
};

test('a moment is filed, its folder shared, hidden and deleted, and the moment is still there', async () => {
  const app = await launch({ data: records });
  const { page } = app;

  await page.click('#view-timeline [data-do="openSaveToFolder"]');
  await page.getByText('＋ Create new folder…').click();
  await page.getByLabel('Folder name').fill('School');
  await page.getByText('Create & file here').click();
  await said(page, 'Saved to 🎓 School ✓');
  await page.locator('.sidebar').getByText('School').click();
  await page.locator('.folder-card', { hasText: 'First day of school' }).waitFor();
  const [folder] = stored<Config>(app, 'config').folders!.filter(({ name }) => name === 'School');
  const id = folder!.id;
  const tells = () => ops(app).filter((op) => op.kind !== 'list-op');
  await expect.poll(tells).toMatchObject([{ kind: 'event-folder', eventId: 'm1', folderId: id }]);

  for (const [choice, visibility] of [
    ['👪 Both parents', 'family'],
    ['🔒 Admin only', 'custom'],
  ] as const) {
    // The app offers the manager when it has a reason to; its button is the same everywhere.
    await press(page, { do: 'openFolderManager' });
    await page.locator('.folder-list').getByText('Edit').click();
    await page.getByRole('button', { name: choice }).click();
    await page.getByRole('button', { name: 'Save', exact: true }).click();
    const kept = () => stored<Config>(app, 'config').folderVisibility?.[id]?.visibility;
    await expect.poll(kept).toBe(visibility);
    await expect
      .poll(tells)
      .toContainEqual(expect.objectContaining({ kind: 'folder-vis-op', folderId: id, visibility }));
    const words = visibility === 'family' ? '👪 Both parents' : '🔒 Just you';
    await page.locator('.folder-list').getByText(words).waitFor();
    await page.keyboard.press('Escape');
  }

  await page.click(`#view-folder-${id} [data-do="deleteFolderRequest"]`);
  await sure(page);
  await said(page, 'Folder deleted ✓');
  await page.locator('#view-timeline.on').getByText('First day of school').waitFor();
  expect(await page.locator('.sidebar').getByText('School').count()).toBe(0);
  await app.restart();
  await app.page.locator('#view-timeline.on').getByText('First day of school').waitFor();
  expect(stored<Config>(app, 'config').deletedFolders).toHaveProperty(id);
});

test('a dropped drawing is copied into the archive, gets its title and hangs in its child’s gallery', async () => {
  const desk = mkdtempSync(join(tmpdir(), 'kh-desk-'));
  onTestFinished(() => rmSync(desk, { recursive: true, force: true }));
  const drawing = join(desk, 'fridge.jpg');
  writeFileSync(drawing, await samplePhoto('table', 1, { width: 400, height: 300 }));
  const app = await launch({ data: records });
  const { page } = app;
  await page.click('#nav-gallery');
  await page.getByText("Mia's gallery is empty").waitFor();
  await page.evaluate((path) => {
    const file = Object.assign(new File([], 'fridge.jpg'), { path });
    const drop = new DragEvent('drop', { bubbles: true, cancelable: true });
    Object.defineProperty(drop, 'dataTransfer', { value: { files: [file] } });
    document.querySelector('#galleryGrid')!.dispatchEvent(drop);
  }, drawing);
  await page.getByPlaceholder('What is it?').fill('Our table');
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  const tile = page.locator('#galleryGrid button', { hasText: 'Our table' });
  await tile.waitFor();
  await page.waitForFunction(
    () => document.querySelector<HTMLImageElement>('#galleryGrid img')?.naturalWidth === 400,
  );
  const hung = () => stored<Moment[]>(app, 'events').at(-1)!;
  await expect.poll(hung).toMatchObject({ type: 'drawing', kidId: 'k1', text: 'Our table' });
  expect(readFileSync(String(hung().photo))).toEqual(readFileSync(drawing));
});

function stored<Kept>(app: App, key: string): Kept {
  return JSON.parse(readFileSync(join(app.dataDir, `${key}.json`), 'utf8')) as Kept;
}

function ops(app: App): QueuedOp[] {
  return stored<QueuedOp[]>(app, 'listOps');
}
