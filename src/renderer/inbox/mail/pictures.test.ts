// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { fakeBridge } from '../../core/fake-bridge';
import { drawWithPictures, readLayout } from './pictures';

const web = 'https://img.school.example';

test('a layout names its pictures wherever they are, and gets them in their places', () => {
  const { addresses, fill } = readLayout(`<style>td{background:url(${web}/sheet)}</style>
    <img src="${web}/a"><img src="${web}/a" srcset="${web}/a2 2x"><img srcset="//b.example/b 1x, ${web}/b2 2x">
    <picture><source srcset="${web}/wide"><img src="http://c.example/c" alt="Our fair"></picture>
    <table background="${web}/wall"><tr><td style="background-image: url('${web}/tile')">Hi</td></tr></table>
    <img src="data:image/gif;base64,AA"><a href="${web}/page">Read more</a>`);
  const named = ['a', 'wall', 'sheet', 'tile'].map((name) => `${web}/${name}`);
  expect(addresses.toSorted()).toEqual(['//b.example/b', 'http://c.example/c', ...named].toSorted());
  const layout = fill(new Map(addresses.map((address, at) => [address, `data:picture-${at}`])));
  expect(layout.match(/data:picture-\d/g)).toHaveLength(7);
  expect(layout.match(/https?:[^"]*/g)).toEqual([`${web}/page`]);
  // Without its picture the words that stand for it show.
  expect(fill(new Map())).toContain('<img alt="Our fair">');

  const crowd = readLayout(`<img src="${web}/a">`.repeat(1000), 50);
  expect(crowd.fill(new Map([[`${web}/a`, 'data:large']])).match(/data:large/g)).toHaveLength(5);
});

test('the words are there first, then the pictures; nobody fetches any for an e-mail that was closed', async () => {
  vi.useFakeTimers();
  const { calls } = fakeBridge({
    'email:picture': async (address) => {
      if (address.endsWith('late')) await new Promise((come) => setTimeout(come, 9000));
      return address.endsWith('gone') ? { ok: false } : { ok: true, dataUrl: `data:${address.slice(-4)}` };
    },
  });
  const drawn: string[] = [];
  const draw = (markup: string) => void drawn.push((markup.match(/data:\w{4}/g) ?? []).join(' '));
  const markup = ['soon', 'late', 'gone'].map((name) => `<img src="${web}/${name}">`).join('');
  const all = drawWithPictures(markup, draw, () => true);
  expect(drawn).toEqual(['']);
  await vi.advanceTimersByTimeAsync(3000);
  expect(drawn.slice(1)).toEqual(['data:soon']);
  await vi.advanceTimersByTimeAsync(6000);
  await all;
  expect(drawn.slice(1)).toEqual(['data:soon', 'data:soon data:late']);
  vi.useRealTimers();

  calls.length = 0;
  await drawWithPictures(markup, draw, () => false);
  expect([calls, drawn.length]).toEqual([[], 4]);
});
