// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { fakeBridge } from '../../core/fake-bridge';
import { KHCards } from './index';

// Pictures in place of the drawings: those are painted, which only a real browser can.
const shots = Object.fromEntries(KHCards.CARDS.map(({ n }) => [n, { src: `card-${n}.png`, alt: '"A" & B' }]));

test('a host brings pages, pictures and codes; what it can’t build never costs the other cards', () => {
  fakeBridge();
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const turns: boolean[] = [];
  const container = document.createElement('div');
  const outside = vi.fn();
  container.addEventListener('click', outside);
  const cards = KHCards.render(container, {
    shots,
    sheets: {
      recipe: () => {
        throw new Error('<no recipes>');
      },
    },
    qr: (box) => {
      if (box.closest('[data-card="1"]')) throw new Error('no code');
      box.append('code');
    },
    onFlip: (_, flipped) => {
      turns.push(flipped);
      throw new Error('the host’s own fault');
    },
  });

  expect(cards.map((card) => card.dataset['card']).join()).toBe('1,2,3,4,5,6,7,9,10,12');
  expect(warned.mock.calls).toEqual([
    ['[KHCards] no builder for newsletter — those cards are omitted rather than shown empty'],
  ]);
  expect(container.querySelector('iframe')?.srcdoc).toContain('recipe builder failed:\n&lt;no recipes&gt;');
  expect([container.querySelectorAll('img').length, container.querySelector('img')?.alt]).toEqual([
    9,
    '"A" & B',
  ]);
  expect(container.querySelectorAll('.fqr').length).toBe(2 * 9);
  expect(document.querySelectorAll('#khCardsCSS').length).toBe(1);

  const [card] = cards;
  for (const button of card!.querySelectorAll<HTMLElement>('.learn')) button.click();
  expect([turns, card!.classList.contains('flipped'), outside.mock.calls]).toEqual([
    [true, false],
    false,
    [],
  ]);
});
