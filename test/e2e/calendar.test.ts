import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { _calAddDaysStr, fmtDate, getTodayStr } from '../../src/shared/days';
import type { CalendarEvent, CalendarStore } from '../../src/shared/document';
import { launch, said } from './app';

const today = getTodayStr();
const day = (days: number) => _calAddDaysStr(today, days);

/** Without the messages above it, which come and go and would move it under the mouse. */
async function openCalendar(page: Page): Promise<void> {
  await page.addStyleTag({ content: '.banners { display: none !important }' });
  await page.click('#nav-calendar');
}

test('a family plans a fortnightly swim, ticks one, bumps one event and drags it to another day', async () => {
  const haircut: CalendarEvent = {
    id: 'haircut',
    title: 'Haircut',
    date: today,
    time: '15:00',
    timeEnd: '15:30',
  };
  const { page } = await launch({
    data: {
      config: { setupComplete: true, holidayRegion: 'none' },
      family: [{ id: 'ava', name: 'Ava Rose' }],
      calendar: { events: [haircut], deleted: [] },
    },
  });
  const view = (name: string) => page.locator('#calViews').getByText(name).click();
  const feedDay = (date: string) => page.locator(`.cal-day[data-date="${date}"]`);
  const stored = async (title: string) => {
    const { events } = (await page.evaluate(() => kinhaven.calendar.get())) as CalendarStore;
    return events.find((event) => event.title === title);
  };

  await openCalendar(page);
  await page.getByText('+ Add event').click();
  await page.getByLabel('Title').fill('Swim');
  await page.locator('#calWhoChips').getByText('Ava').click();
  await page.getByLabel('Start time').fill('09:00');
  await page.getByLabel('Repeats').selectOption('Every 2 weeks');
  await page.getByText('Save', { exact: true }).click();
  await feedDay(today).locator('.cal-block.pulse', { hasText: '9am' }).waitFor();
  expect(await stored('Swim')).toMatchObject({ who: 'kid:ava', recurring: 'every-other-week', date: today });

  await view('Agenda');
  const next = page.locator('.cal-row', { hasText: `${fmtDate(day(14))} at 09:00 (every other week)` });
  await next.getByTitle('Mark done').click();
  await next.getByTitle('Done — tap to undo').waitFor();
  expect((await stored('Swim'))?.doneDates).toEqual([day(14)]);

  await page.locator('.cal-row', { hasText: 'Haircut' }).getByText('Bump').click();
  await page.getByText('Tomorrow ·').click();
  await said(page, '⤵ Moved to');
  await view('Day');
  await feedDay(day(1)).getByText('Haircut').waitFor();

  // Resting on a free day unfolds its hours; the card's upper edge chooses one.
  const free = feedDay(day(2));
  const from = (await feedDay(day(1)).locator('.cal-block').boundingBox())!;
  await page.mouse.move(from.x + 200, from.y + 15);
  await page.mouse.down();
  const head = (await free.locator('.day-head').boundingBox())!;
  await page.mouse.move(head.x + 300, head.y + 25, { steps: 5 });
  const seven = free.locator('.unfolded [data-time="07:00"]');
  await seven.waitFor();
  const hour = (await seven.boundingBox())!;
  await page.mouse.move(hour.x + 300, hour.y + 15 + hour.height / 4, { steps: 5 });
  await page.mouse.up();
  await said(page, '✋ Moved to');
  await free.getByText('7:15am–7:45am').waitFor();
  expect(await stored('Haircut')).toMatchObject({ date: day(2), time: '07:15', timeEnd: '07:45' });

  for (const [name, place] of [
    ['Week', '.cal-event'],
    ['Month', '.cal-chip'],
    ['Agenda', '.cal-row'],
    ['Day', '.cal-block'],
  ] as const) {
    await view(name);
    await page.locator(place, { hasText: 'Haircut' }).waitFor();
  }

  // In a small window the month's last weeks lie below its first ones.
  await page.setViewportSize({ width: 900, height: 600 });
  await page.getByLabel('Jump to date').fill('2026-03-31');
  await view('Month');
  const isInSight = await page.locator('.cell[data-date="2026-03-31"]').evaluate((cell) => {
    const box = document.querySelector('#calScroller')!.getBoundingClientRect();
    return cell.getBoundingClientRect().bottom <= box.bottom + 1;
  });
  expect(isInSight).toBe(true);
});

test('the feed of days grows as it is scrolled and keeps its place when it is drawn again', async () => {
  const piano = { id: 'piano', title: 'Piano', date: day(-140), recurring: 'weekly' };
  const { page } = await launch({
    data: {
      config: { setupComplete: true },
      family: [{ id: 'ava', name: 'Ava' }],
      calendar: { events: [piano], deleted: [] },
    },
  });
  const drawn = () =>
    page.locator('.cal-day').evaluateAll((days) => {
      const top = document.querySelector('#calScroller')!.getBoundingClientRect().top;
      const first = days.findIndex((each) => each.getBoundingClientRect().bottom > top + 3);
      const dates = (days as HTMLElement[]).map(({ dataset }) => dataset['date']);
      return {
        from: dates[0],
        to: dates.at(-1),
        first: dates[first],
        at: days[first]!.getBoundingClientRect().top - top,
      };
    });
  await openCalendar(page);
  await page.locator('#calScroller').hover();
  await page.mouse.wheel(0, -400);
  expect(await drawn()).toMatchObject({ from: today, to: day(28), first: today });
  for (let i = 0; i < 20 && (await drawn()).to === day(28); i++) {
    await page.mouse.wheel(0, 1500);
    await page.waitForTimeout(50);
  }
  const far = await drawn();
  expect(far.to! > day(28) && far.first! > today).toBe(true);

  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  expect(await drawn()).toEqual(far);
  await page.click('#nav-timeline');
  await page.click('#nav-calendar');
  expect(await drawn()).toEqual(far);

  await page.click('[data-do="calendarToday"]');
  await expect.poll(async () => (await drawn()).first).toBe(today);
  await page.locator('#calScroller').evaluate((box) => box.scrollTo(0, 0));
  const { at } = await drawn();
  await page.getByText('Show earlier days').click();
  const { from, ...now } = await drawn();
  const section = page.locator(`.cal-day[data-date="${today}"]`);
  const todayAt = await section.evaluate((each) => {
    const box = document.querySelector('#calScroller')!;
    return each.getBoundingClientRect().top - box.getBoundingClientRect().top;
  });
  expect([from, now.first]).toEqual([day(-7), day(-1)]);
  expect(Math.abs(todayAt - at)).toBeLessThan(2);

  // A search begins with the next time, although the list reaches back.
  await page.getByLabel('Search events').fill('piano');
  const hits = page.locator('#calSearchResults');
  const { y } = (await hits.boundingBox())!;
  const next = (await hits.locator(`[data-date="${today}"]`).boundingBox())!;
  expect([next.y >= y, next.y < y + 40]).toEqual([true, true]);
});
