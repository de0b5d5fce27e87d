import { expect, onTestFinished, test } from 'vitest';
import type { CalendarEvent, Config } from '../../src/shared/document';
import { pairPhone } from '../../tools/phone';
import { startRelay } from '../../tools/relay/server';
import { launch } from './app';

const morning = new Date(2026, 5, 1, 7, 30);
const events: CalendarEvent[] = [
  { id: 'c1', title: 'Excursion', date: '2026-06-01', type: 'school', who: 'kid:k1' },
  { id: 'c2', title: 'Dentist', date: '2026-06-01', time: '15:15' },
];
const records = {
  config: { setupComplete: true },
  family: [{ id: 'k1', name: 'Mia', dob: '2019-04-02' }],
  events: [{ id: 'm1', type: 'moment', kidId: 'k1', text: 'First day of school', ts: morning.toISOString() }],
  calendar: { events, deleted: [] },
  // What the family has tried is not suggested any more.
  lettersCards: { folders: {}, items: { l1: { id: 'l1', subject: 'For Mia' } } },
};

test('the app greets by the day and offers one thing, and the view below stands still until a parent turns to another', async () => {
  const { page } = await launch({ data: records });
  // Held: on a busy machine the messages would be gone before anybody looked.
  await page.clock.install({ time: new Date(morning.getTime() - 60_000) });
  await page.clock.pauseAt(morning);
  await page.reload();
  const bar = page.locator('#nudge');
  await bar.getByText('Capture the small things').waitFor();
  // Nothing is suggested there: the greeting needs room all the same, and leaves it.
  await page.click('#nav-today');
  const top = async (): Promise<number> => (await page.locator('.view.on h1').boundingBox())!.y;
  const tops = [await top()];
  await page.clock.runFor(2100);
  await bar.getByText('Good Mon! Excursion · Dentist at 15:15').waitFor();
  tops.push(await top());
  await page.clock.runFor(11_000);
  await bar.waitFor({ state: 'hidden' });
  tops.push(await top());
  await page.clock.runFor(1000);
  tops.push(await top());
  expect(new Set(tops).size).toBe(1);
  await bar.getByRole('button', { name: 'Create folder' }).click();
  await page.getByRole('dialog').getByText('folder').first().waitFor();
  await page.keyboard.press('Escape');
  await bar.waitFor({ state: 'hidden' });

  await page.click('#nav-today');
  expect(await top()).toBeLessThan(tops[0]!);
  const day = page.locator('#todayGrid li');
  expect(await day.allInnerTexts()).toEqual(['Excursion\nMia', 'Dentist at 15:15\nfamily']);
  // Left open over night, it turns over by itself.
  await page.clock.fastForward('17:00:00');
  await page.getByText('No appointments scheduled for today').waitFor();
});

test('a phone that joins ticks off its step, the relay’s notice comes and goes, and lost access leads to a way back', async () => {
  const relay = await startRelay();
  onTestFinished(() => relay.close());
  const { page } = await launch({ data: records, relay });
  const newCode = () =>
    page.evaluate(async () => {
      const answer = await kinhaven.relay.pairGenerate();
      return answer.ok ? answer.code : '';
    });
  await expect.poll(newCode).not.toBe('');
  const phone = await pairPhone(await newCode(), relay.certificate);
  await page.click('#nav-today');
  const phoneStep = () =>
    page.evaluate(async () => ((await kinhaven.storage.get('config')) as Config | null)?.onboard?.['phone']);
  await expect.poll(phoneStep).toBe('auto');

  const comeBack = () => page.evaluate(() => void window.dispatchEvent(new Event('focus')));
  const notice = page.locator('#relayNotice');
  relay.config.notice = { text: 'Syncing pauses on <b>Sunday</b>', level: 'info' };
  await comeBack();
  await notice.getByText('Syncing pauses on <b>Sunday</b>').waitFor();
  relay.config.min = { desktop: '99.0.0' };
  await comeBack();
  await notice.getByText('This version of Kinhaven needs updating').waitFor();
  delete relay.config.notice;
  delete relay.config.min;
  await comeBack();
  await notice.waitFor({ state: 'hidden' });

  await page.locator('#syncPill.on').waitFor();
  await phone.call('POST', '/v1/account/delete', { confirm: 'DELETE' });
  await page.evaluate(async () => {
    for (let refused = 0; refused < 3; refused++) await kinhaven.relay.pull();
    document.dispatchEvent(new Event('visibilitychange'));
  });
  await page.getByRole('heading', { name: "This family's account no longer exists" }).waitFor();
  await page.getByText("Not now — just look at what's here").click();
  await page.locator('#lockBanner').getByText('Reconnect', { exact: true }).click();
  await page.getByText('I have a new invite — reconnect').click();
  await page.locator('#s-join-family.active').waitFor();
});
