// What it costs to draw a folder's view again after one new moment: in a real page, layout included, and beside a
// family that is a hundred times smaller. The folder holds every moment of the family.

import { inBrowser } from '../../../tools/page-bench';
import type { Moment } from '../../shared/document';

const ROUNDS = 60;
/** Until the browser has compiled what runs again and again. */
const WARM_UP = 60;
const DAY = 86_400_000;

const page = `
import { ensureFolderView, renderFolderView } from './src/renderer/folders/view';
import './src/renderer/folders/folders.css';
Object.assign(window, { ensureFolderView, renderFolderView });`;

export default async function bench(): Promise<{ name: string; value: string }[]> {
  return await inBrowser(page, '', async (inTab) => {
    const median = (count: number, days: number): Promise<number> =>
      inTab((tab) => tab.evaluate(redraws, { moments: filed(count, days), rounds: ROUNDS, warmUp: WARM_UP }));
    const rows: { name: string; value: string }[] = [];
    // All of one day, the folder is one long list; over five years, it opens on them.
    for (const [shown, days] of [
      ['cards', 0],
      ['years', 1800],
    ] as const) {
      const [small, big] = [await median(200, days), await median(20_000, days)];
      rows.push(
        { name: `redraw of a folder's ${shown}, 200 in the family`, value: `${small.toFixed(2)} ms` },
        { name: `redraw of a folder's ${shown}, 20,000 in the family`, value: `${big.toFixed(2)} ms` },
        {
          name: 'the big family costs',
          value: `${(big / small).toFixed(2)} times the small one (at most 2)`,
        },
      );
    }
    return rows;
  });
}

function filed(count: number, days: number): Moment[] {
  const now = new Date();
  const today = new Date(now.getFullYear(), now.getMonth(), now.getDate()).getTime();
  return Array.from({ length: count }, (_, i) => ({
    id: `m${i}`,
    type: 'photo',
    text: `What happened as number ${i}`,
    photo: `/archive/photos/IMG_${i}.jpg`,
    ts: new Date(today - (1 - i / count) * days * DAY).toISOString(),
    folderId: 'f',
  }));
}

interface Tab {
  state: { config: object; events: Moment[] };
  ensureFolderView: (folder: { id: string }) => void;
  renderFolderView: (folderId: string) => void;
}

/** Runs in the page; answers the median. */
function redraws({ moments, rounds, warmUp }: { moments: Moment[]; rounds: number; warmUp: number }): number {
  const { state, ensureFolderView, renderFolderView } = globalThis as unknown as Tab;
  Object.assign(state, { config: { folders: [{ id: 'f', name: 'Camera roll' }] }, events: moments });
  ensureFolderView({ id: 'f' });
  document.querySelector('#view-folder-f')?.classList.add('on');
  renderFolderView('f');
  const times: number[] = [];
  for (let i = 0; i < warmUp + rounds; i++) {
    state.events.push({ id: `new-${i}`, text: `Number ${i}`, ts: new Date().toISOString(), folderId: 'f' });
    const begun = performance.now();
    renderFolderView('f');
    document.body.getBoundingClientRect();
    if (i >= warmUp) times.push(performance.now() - begun);
  }
  return times.toSorted((a, b) => a - b)[rounds >> 1] ?? 0;
}
