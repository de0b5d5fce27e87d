import { expect, onTestFinished, test } from 'vitest';
import type { Child, Person } from '../../src/shared/document';
import { pairPhone } from '../../tools/phone';
import { startRelay } from '../../tools/relay/server';
import { samplePhoto } from '../../tools/sample-photos';
import { launch, said } from './app';

test('a parent writes down the family’s people, a phone joins and adds to them, and nobody is lost', async () => {
  const relay = await startRelay();
  onTestFinished(() => relay.close());
  const ava = { id: 'ava', name: 'Ava', dob: '2019-03-02' };
  const app = await launch({ relay, data: { config: { setupComplete: true }, family: [ava] } });
  const { page } = app;
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await page.getByText('synced · relay · live').waitFor();

  await page.click('#nav-family');
  await button('+ Add people').click();
  await page.getByPlaceholder('Name').fill('Nana Rosemary');
  await page.getByPlaceholder('email').fill('nana@mail.example');
  // Beside the dialog: what was written stays until the parent says so.
  await page.mouse.click(5, 5);
  await page.locator('.veil').getByText('Cancel').click();
  await button('Save').click();
  await said(page, 'Saved ✓');
  await page.getByText('Newsletter Subscribers (1)').waitFor();

  await page.getByText('Use mobile app').click();
  await page.waitForFunction(() => document.querySelector<HTMLImageElement>('#qrBox img')?.naturalWidth);
  await page.getByText('scan to pair').waitFor();
  const answer = await page.evaluate(() => kinhaven.relay.pairGenerate());
  const phone = await pairPhone(answer.ok ? answer.code : '', relay.certificate);
  await button('Done').click();

  // What the phone adds shows at once, and what is changed here reaches it.
  const theo: Child = { id: 'theo', name: 'Theo', dob: '2021-05-06' };
  const pete: Person = { id: 'pete', name: 'Uncle Pete', relationship: 'aunt-uncle', updatedAt: Date.now() };
  await phone.push([
    { kind: 'family-op', id: 'op-theo', ts: Date.now(), child: theo },
    { kind: 'people-op', id: 'op-pete', ts: Date.now(), person: pete },
  ]);
  await page.locator('#sideKids').getByText('Theo').waitFor();
  await page.locator('.fam-card', { hasText: 'Uncle Pete' }).getByText('View').click();
  await page.getByLabel('Mobile').fill('0400 000 102');
  await button('Save').click();
  const contacts = async () => ((await phone.readSnapshot()) as { people?: object[] }).people;
  await expect.poll(contacts).toMatchObject([{ name: 'Nana Rosemary' }, { phone: '0400 000 102' }]);

  await page.locator('#sideKids').getByText('Theo').click();
  await page.locator('#childPhotoFile').setInputFiles({
    name: 'theo.jpg',
    mimeType: 'image/jpeg',
    buffer: Buffer.from(await samplePhoto('table', 1, { width: 1600, height: 1200 })),
  });
  await page.getByText('✏️ Edit picture').waitFor();
  await button('Save').click();
  await said(page, 'Saved ✓');

  await app.restart();
  await app.page.click('#nav-family');
  const face = app.page.locator('.fam-kids img');
  await expect.poll(() => face.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(512);
  await app.page.locator('.fam-card', { hasText: 'Nana Rosemary' }).waitFor();
});
