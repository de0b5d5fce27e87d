import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { CalendarStore, Moment } from '../../src/shared/document';
import { samplePhoto } from '../../tools/sample-photos';
import { launch, said } from './app';

test('a parent keeps a record with its papers, watches a child grow and logs a dose in two taps', async () => {
  const desk = mkdtempSync(join(tmpdir(), 'kh-desk-'));
  onTestFinished(() => rmSync(desk, { recursive: true, force: true }));
  const papers = [join(desk, 'letter.pdf'), join(desk, 'card.jpg')];
  writeFileSync(papers[0]!, '%PDF-1.4');
  writeFileSync(papers[1]!, await samplePhoto('table', 1, { width: 400, height: 300 }));
  const app = await launch({
    data: {
      config: { setupComplete: true, parentNames: { admin: 'Hannah' } },
      family: [{ id: 'ava', name: 'Ava' }],
    },
  });
  const { page } = app;
  const read = <Kept>(key: string) =>
    JSON.parse(readFileSync(join(app.dataDir, `${key}.json`), 'utf8')) as Kept;
  // The system's own dialog: a person chooses one file after the other.
  const person = await page.context().newCDPSession(page);
  await person.send('Page.enable');
  await person.send('Page.setInterceptFileChooserDialog', { enabled: true });
  person.on('Page.fileChooserOpened', ({ backendNodeId }) => {
    void person.send('DOM.setFileInputFiles', { files: [papers.shift()!], backendNodeId });
  });

  await page.click('#nav-health');
  const health = page.locator('#view-health');
  await health.getByText('Ava', { exact: true }).click();
  await health.getByText('No health records yet for Ava').waitFor();

  await health.getByText('Add a health record').click();
  await page.getByLabel('Title').fill('Twelve months');
  // Beside the form: what was written is asked about, and stays.
  await page.mouse.click(5, 5);
  await page.getByRole('dialog', { name: 'Close without saving?' }).getByText('Cancel').click();
  await page.getByLabel('Next due').fill('2030-01-02');
  await page.getByText('Attach a photo or document').click();
  await page.locator('#hrAttachPrev').getByText('📄 letter.pdf').waitFor();
  await page.getByText('Attach a photo or document').click();
  await page.waitForFunction(
    () => document.querySelector<HTMLImageElement>('#hrPhoto img')?.naturalWidth === 400,
  );
  await page.locator('#hrAttachPrev').getByText('✏️ edit').click();
  await page.locator('#peTools').getByText('Rotate').click();
  await page.getByText('✓ Done').click();
  await page.waitForFunction(
    () => document.querySelector<HTMLImageElement>('#hrPhoto img')?.naturalWidth === 300,
  );
  await page.getByText('Save record').click();
  await said(page, 'Health record saved ✓');
  expect(read<Moment[]>('events')).toMatchObject([
    { title: 'Twelve months', kidId: 'ava', attachment: null, scope: 'shared', folderId: 'health' },
  ]);

  await health.getByText('Add to calendar').click();
  await said(page, 'Added to your calendar ✓');
  expect(read<CalendarStore>('calendar').events).toMatchObject([
    { date: '2030-01-02', title: '💉 Twelve months — Ava', scope: 'private' },
  ]);

  for (const [date, weight] of [
    ['2026-01-05', '8.1'],
    ['2026-06-05', '9.6'],
  ]) {
    await health.getByText('Add a health record').click();
    await page.locator('#hrKinds').getByText('Growth').click();
    await page.getByLabel('Date').fill(date!);
    await page.getByLabel('Title').fill('Measured');
    await page.getByLabel('Weight (kg)').fill(weight!);
    await page.keyboard.press('Tab');
    await page.getByText('Save record').click();
    await page.locator('.health-form').waitFor({ state: 'detached' });
  }
  await page.locator('#healthGrowth').getByText('9.6 kg').waitFor();
  expect(await page.locator('#healthGrowth circle').count()).toBe(2);

  // One tap, the medicine's name, one tap.
  await health.getByText('Quick-log a dose').click();
  await page.keyboard.type('Panadol');
  await page.getByText('Log dose — now').click();
  await page.locator('#healthDoses').getByText('just now').waitFor();

  await app.restart();
  await app.page.click('#nav-health');
  await app.page.locator('#healthDoses').getByText('Panadol').waitFor();
});
