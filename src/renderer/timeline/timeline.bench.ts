// What it costs to draw the timeline again after one new moment: in a real page, layout included, and beside a family
// that is a hundred times smaller.

import { inBrowser } from '../../../tools/page-bench';
import { sampleFamily } from '../../../tools/sample-family';

const ROUNDS = 40;

const page = `
import { renderTimeline } from './src/renderer/timeline/view';
Object.assign(window, { renderTimeline });`;

export default async function bench(): Promise<{ name: string; value: string }[]> {
  const view = '<section class="view on" id="view-timeline"></section>';
  return await inBrowser(page, view, async (inTab) => {
    const median = (moments: number): Promise<number> =>
      inTab((tab) => tab.evaluate(redraws, { document: sampleFamily(new Date(), moments), rounds: ROUNDS }));
    const [small, big] = [await median(200), await median(20_000)];
    return [
      { name: 'redraw after one new moment, 200 in the family', value: `${small.toFixed(1)} ms` },
      { name: 'redraw after one new moment, 20,000 in the family', value: `${big.toFixed(1)} ms` },
      { name: 'the big family costs', value: `${(big / small).toFixed(2)} times the small one (at most 2)` },
    ];
  });
}

interface Tab {
  state: ReturnType<typeof sampleFamily>;
  renderTimeline: () => void;
}

/** Runs in the page; answers the median. */
function redraws({ document: family, rounds }: { document: object; rounds: number }): number {
  const { state, renderTimeline } = globalThis as unknown as Tab;
  Object.assign(state, family);
  renderTimeline();
  const times: number[] = [];
  for (let i = 0; i < rounds; i++) {
    const now = new Date();
    state.events.push({
      id: `new-${i}`,
      type: 'moment',
      text: `Number ${i}`,
      ts: now.toISOString(),
      addedAt: now.getTime(),
    });
    const begun = performance.now();
    renderTimeline();
    document.body.getBoundingClientRect();
    times.push(performance.now() - begun);
  }
  return times.toSorted((a, b) => a - b)[rounds >> 1] ?? 0;
}
