import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { HEARD, tinyModel } from '../../src/host/speech/testing/tiny-model';
import { launch } from './app';

test('what a parent says becomes the caption, behind what stands there', async () => {
  const files = tinyModel();
  const hub = createServer(({ url }, answer) => answer.end(files[url!.slice(1) as keyof typeof files]));
  await once(hub.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void hub.close());
  const source = (name: keyof typeof files) => ({
    url: `http://127.0.0.1:${(hub.address() as AddressInfo).port}/${name}`,
    sha256: createHash('sha256').update(files[name]).digest('hex'),
  });
  const { page } = await launch({
    data: {
      config: { setupComplete: true },
      family: [{ id: 'ava', name: 'Ava' }],
      events: [{ id: 'old', text: 'Her first day', addedAt: 1 }],
    },
    // A microphone that hears beeps.
    env: { KINHAVEN_BROWSER_FLAGS: '--use-fake-device-for-media-stream' },
    settings: {
      speechModel: { encoder: source('encoder'), decoder: source('decoder'), tokens: source('tokens') },
    },
  });
  await page.getByText('+ Capture a moment').click();
  const caption = page.getByLabel('Add caption or context');
  await caption.fill('Today:');
  const microphone = page.locator('.composer [data-do=dictate]');
  await microphone.click();
  await page.getByText('🎙 Listening... tap the mic again to stop').waitFor();
  await page.waitForTimeout(1000);
  await microphone.click();
  await expect.poll(() => caption.inputValue()).toBe(`Today: ${HEARD}`);
});
