// What it costs to draw the inbox and to type in its search, in a real page and with layout, when almost all of the mail
// was filed or done long ago: beside an inbox that holds nothing else than what still waits.

import { inBrowser } from '../../../../tools/page-bench';
import { WAITING, type usualMail } from '../../../../tools/usual-mail';
import type { InboxItem } from '../../../shared/document';

const ALL = 5000;
const ROUNDS = 40;
/** Until the browser has compiled what runs again and again. */
const WARM_UP = 40;

const page = `
import { listenForActions } from './src/renderer/core/actions';
import { switchView } from './src/renderer/core/views';
import { inbox } from './src/renderer/inbox/index';
import { usualMail } from './tools/usual-mail';
Object.assign(window, { switchView, usualMail });
listenForActions();
inbox();`;

export default async function bench(): Promise<{ name: string; value: string }[]> {
  const view = '<section class="view" id="view-inbox"></section>';
  return await inBrowser(page, view, async (inTab) => {
    const measured = (count: number) =>
      inTab((tab) => tab.evaluate(inPage, { count, rounds: ROUNDS, warmUp: WARM_UP }));
    const [small, big] = [await measured(WAITING), await measured(ALL)];
    return (['drawing', 'typing'] as const).flatMap((what) => [
      { name: `${what}, ${WAITING} emails`, value: `${small[what].toFixed(2)} ms` },
      {
        name: `${what}, ${ALL} emails, all but ${WAITING} filed or done`,
        value: `${big[what].toFixed(2)} ms`,
      },
      {
        name: 'the full inbox costs',
        value: `${(big[what] / small[what]).toFixed(2)} times as much (at most 2)`,
      },
    ]);
  });
}

interface Tab {
  state: { config: object; memory: object; inbox: InboxItem[] };
  switchView: (name: string) => void;
  usualMail: typeof usualMail;
}

/** Runs in the page; answers the medians. */
function inPage({ count, rounds, warmUp }: { count: number; rounds: number; warmUp: number }) {
  const { state, switchView, usualMail: mailOf } = globalThis as unknown as Tab;
  // What is long in mail that was dealt with lies on disk.
  const mail = mailOf(count).map(({ html, attText, ...item }) =>
    item.status ? item : { ...item, html, attText },
  );
  Object.assign(state, { config: { folders: [] }, memory: { senderRules: {} }, inbox: mail });
  const median = (run: (i: number) => void): number => {
    const times = Array.from({ length: warmUp + rounds }, (_, i) => {
      const begun = performance.now();
      run(i);
      document.body.getBoundingClientRect();
      return performance.now() - begun;
    });
    return times.slice(warmUp).toSorted((a, b) => a - b)[rounds >> 1] ?? 0;
  };
  const drawing = median((i) => {
    const item = state.inbox[i % 20]!;
    item.subject = `News ${i}`;
    switchView('inbox');
  });
  const field = document.querySelector<HTMLInputElement>('#inboxSearch')!;
  const typing = median((i) => {
    field.value = 'week'.slice(0, i % 5);
    field.dispatchEvent(new Event('input', { bubbles: true }));
  });
  return { drawing, typing };
}
