// What one more letter in the search costs, in a real page and with layout: in a family with tens of thousands of moments,
// and beside one that is a hundred times smaller. Each letter comes after a change, which it has to find.

import { inBrowser } from '../../../tools/page-bench';
import { sampleFamily } from '../../../tools/sample-family';

const ROUNDS = 40;
/** From what nearly every moment holds to what a single one does. */
const QUERIES = ['a', 'ava', 'swim', 'how do i share'];

const page = `
import { listenForActions } from './src/renderer/core/actions';
import { switchView } from './src/renderer/core/views';
import { search } from './src/renderer/search/index';
Object.assign(window, { switchView });
listenForActions();
search();`;

export default async function bench(): Promise<{ name: string; value: string }[]> {
  const view = '<section class="view" id="view-search"></section>';
  return await inBrowser(page, view, async (inTab) => {
    const measured = (moments: number): Promise<number[]> =>
      inTab((tab) => {
        const document = sampleFamily(new Date(), moments);
        return tab.evaluate(keystrokes, { document, rounds: ROUNDS, queries: QUERIES });
      });
    const [small, big] = [await measured(200), await measured(20_000)];
    return QUERIES.map((query, i) => {
      const [one, other] = [small[i] ?? 0, big[i] ?? 0];
      const value = `${other.toFixed(1)} ms, with 200 ${one.toFixed(1)} ms: ${(other - one).toFixed(1)} more (at most 50)`;
      return { name: `a letter of “${query}” with 20,000 moments`, value };
    });
  });
}

interface Tab {
  state: ReturnType<typeof sampleFamily>;
  switchView: (name: string) => void;
}

/** Runs in the page; answers the median for each query. */
function keystrokes({
  document: family,
  rounds,
  queries,
}: {
  document: object;
  rounds: number;
  queries: string[];
}): number[] {
  const { state, switchView } = globalThis as unknown as Tab;
  Object.assign(state, family);
  switchView('search');
  const field = document.querySelector<HTMLInputElement>('#searchInput')!;
  const type = (text: string): void => {
    field.value = text;
    field.dispatchEvent(new Event('input', { bubbles: true }));
    document.body.getBoundingClientRect();
  };
  const last = state.events.at(-1)!;
  return queries.map((query) => {
    const times = Array.from({ length: rounds }, (_, i) => {
      last.text = `changed${i}`;
      type(last.text);
      if (!document.querySelector('.hit')?.textContent.includes(last.text))
        throw new Error('Missed a change');
      const begun = performance.now();
      type(query);
      return performance.now() - begun;
    });
    return times.toSorted((a, b) => a - b)[rounds >> 1] ?? 0;
  });
}
