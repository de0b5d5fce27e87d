// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest';
import { fakeBridge } from '../core/fake-bridge';
import { state } from '../core/state';
import type { Issue, IssueItem } from './issue';
import { buildNewsletterEmailPayload, eachOnce } from './mail';
import { renderNewsletterHTML } from './page';

const jpeg = 'data:image/jpeg;base64,AAAA';
const png = 'data:image/png;base64,BBBB';

beforeEach(() => {
  fakeBridge({});
  Object.assign(state, { config: { familyName: 'The Marlows' }, family: [] });
});

function issue(items: IssueItem[], more: Partial<Issue> = {}): Issue {
  return { title: 'Us', month: 'January', year: 2026, items, qr: '', code: '', commentTo: '', ...more };
}

function read(html: string): Document {
  return new DOMParser().parseFromString(html, 'text/html');
}

function links(whole: Issue): (string | null)[] {
  return [...read(renderNewsletterHTML(whole)).links].map((link) => link.getAttribute('href'));
}

function sources(page: Document): (string | null)[] {
  return [...page.querySelectorAll('img')].map((image) => image.getAttribute('src'));
}

test.each([
  [0, []],
  [1, ['0']],
  [2, ['0', '1']],
  [5, ['012', '34']],
])('%i moments stand in their columns', (count, columns) => {
  const items = Array.from({ length: count }, (_, i) => ({ text: `${i}` }));
  const page = read(renderNewsletterHTML(issue(items)));
  const cells = [...page.querySelectorAll('td:has(> article)')];
  const texts = cells.map((cell) =>
    [...cell.querySelectorAll('.says')].map((each) => each.textContent).join(''),
  );
  expect(texts).toEqual(columns);
  expect(!!page.querySelector('.left')).toBe(count > 1);
});

test('answers reach the family by mail, or the app while it has no address', () => {
  const [letter, comment, learn, site] = links(
    issue([{ kidId: 'k7' }], { code: 'AVA1', commentTo: 'us@in' }),
  );
  expect([letter, learn, site]).toEqual([
    'mailto:us%40in?subject=Re%3A%20Us%20%E2%80%94%20January%202026',
    'https://kinhaven.example/welcome',
    'https://kinhaven.example/?ref=AVA1',
  ]);
  const mail = new URL(comment!);
  expect([decodeURIComponent(mail.pathname), ...mail.searchParams.values()]).toEqual([
    'us@in',
    'Comment on Us — January 2026',
    'Write your comment about the photos here — it goes straight to the family.\n\n',
  ]);
  expect(links(issue([{ kidId: 'k7' }]))[1]).toBe('kinhaven://reply-newsletter/2026-01/k7');
  expect(links(issue([], { month: 'Advent' }))).toEqual([
    'kinhaven://write-letter/all',
    'kinhaven://reply-newsletter/2026-00/all',
    'https://kinhaven.example/welcome',
    'https://kinhaven.example/?ref=',
  ]);
});

test('nothing that somebody wrote becomes markup', () => {
  const bad = '"><img src=x onerror=alert(1)>';
  const item = { text: `${bad}\nsecond line`, kid: bad, kidId: bad, img: bad, when: '2026-06-05' };
  const page = read(
    renderNewsletterHTML(
      issue([item], { title: bad, month: bad, year: bad, qr: bad, code: bad, commentTo: bad }),
    ),
  );
  expect(page.querySelectorAll('[onerror], script')).toHaveLength(0);
  expect(sources(page)).toEqual([bad, bad]);
  expect(page.querySelector('h1')!.textContent).toBe(bad);
  expect(page.querySelector('.says')!.innerHTML).toMatch(/&gt;<br>second line$/);
  expect(page.querySelector('.label')!.textContent).toBe(`${bad}\u200e · 5 June`);
});

test('a mail carries its photos beside the page', () => {
  const raw = 'data:image/x-raw;base64,CC"C';
  const items = [{ text: ' Sea ', imgs: [jpeg, png] }, { text: '' }, { text: 'Sun', img: raw }];
  const mail = buildNewsletterEmailPayload(issue(items, { qr: png }));
  expect(mail).toMatchObject({
    subject: 'Us — January 2026',
    fromName: 'The Marlows',
    text: 'Sea\n\nSun',
    attachments: [
      { filename: 'photo0_0.jpg', content: 'AAAA', contentId: 'nlimg0_0' },
      { filename: 'photo0_1.png', content: 'BBBB', contentId: 'nlimg0_1' },
      { filename: 'code.png', content: 'BBBB', contentId: 'nlcode' },
    ],
  });
  expect(sources(read(mail.html))).toEqual(['cid:nlimg0_0', 'cid:nlimg0_1', raw, 'cid:nlcode']);
  expect(eachOnce(['Nana@mail.example', ' nana@mail.example', 'pete@mail.example'])).toHaveLength(2);
});
