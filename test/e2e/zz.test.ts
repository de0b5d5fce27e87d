import { test } from 'vitest';
import { launch } from './app';
import { setTimeout as wait } from 'node:timers/promises';
test('x', async () => {
  const { page } = await launch({
    data: { config: { setupComplete: true }, family: [{ id: 'a', name: 'Ava' }] },
  });
  const s = await page.context().newCDPSession(page);
  const log: string[] = [];
  await s.send('Page.enable');
  const t0 = performance.now();
  for (const e of [
    'frameRequestedNavigation',
    'frameStartedNavigating',
    'frameNavigated',
    'frameStartedLoading',
    'frameStoppedLoading',
    'navigatedWithinDocument',
    'downloadWillBegin',
    'javascriptDialogOpening',
    'frameClearedScheduledNavigation',
    'frameScheduledNavigation',
  ])
    s.on(('Page.' + e) as any, (p: any) =>
      log.push(
        `${Math.round(performance.now() - t0)} ${e} ${p.url ?? p.frame?.url ?? ''} ${p.navigationType ?? ''} ${p.reason ?? ''}`.slice(
          0,
          120,
        ),
      ),
    );
  const step = async (name: string, f: () => unknown) => {
    log.push('--- ' + name);
    await f();
    await wait(1500);
  };
  await step('external link same tab', () =>
    page.evaluate(() => {
      const a = document.createElement('a');
      a.href = 'https://example.org/';
      document.body.append(a);
      a.click();
    }),
  );
  await step('location=', () =>
    page.evaluate(() => {
      location.href = 'https://example.org/';
    }),
  );
  await step('hash', () =>
    page.evaluate(() => {
      location.hash = 'x';
    }),
  );
  await step('download', () =>
    page.evaluate(() => {
      const a = document.createElement('a');
      a.href = URL.createObjectURL(new Blob(['x']));
      a.download = 'x.txt';
      document.body.append(a);
      a.click();
    }),
  );
  await step('mailto', () =>
    page.evaluate(() => {
      const a = document.createElement('a');
      a.href = 'mailto:a@b.c';
      document.body.append(a);
      a.click();
    }),
  );
  await step('busy then reload', async () => {
    void page.evaluate(() => {
      const e = performance.now() + 2500;
      while (performance.now() < e);
    });
    await wait(100);
    s.send('Page.reload').catch(() => 0);
    await wait(4000);
  });
  await step('location.reload', () =>
    page
      .evaluate(() => {
        location.reload();
      })
      .catch(() => 0),
  );
  console.log(log.join('\n'));
}, 60000);
