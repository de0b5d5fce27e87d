// @vitest-environment happy-dom
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { listenForActions } from '../core/actions';
import { listenForDialogs } from '../core/forms/dialogs';
import { fakeBridge } from '../core/fake-bridge';
import { html } from '../core/markup';
import { startPage, state } from '../core/state';
import { hitsAmong, queryOf } from '../search/score';
import { help } from '.';
import { openFaqCard, openHelpCard } from './overlay';
import { _faqA, _faqShow, APP_FAQ, wordsOf } from './questions';
import { helpRecords } from './records';
import { emailSupport } from './support';
import { APP_HELP } from './texts/app-help';
import { PRIVACY_PROSE } from './texts/privacy';
import { _helpCards, _helpTitle, cardsOf } from './topics';
import { renderFaq } from './view';

beforeAll(() => {
  listenForActions();
  listenForDialogs();
  help();
});
beforeEach(() => {
  fakeBridge();
  document.querySelector('#view-faq')?.remove();
  document.body.insertAdjacentHTML('beforeend', '<section id="view-faq"></section>');
  state.view = 'search';
});

const panel = (): HTMLElement => document.querySelector('#helpVeil .dialog')!;
const buttons = (): string[] =>
  [...panel().querySelectorAll('.end button')].map((each) => each.textContent.trim());

test('the help is cut into its sections, each with the view that it is about', () => {
  expect(_helpCards().map(({ topic, view: leads }) => `${_helpTitle(topic)}: ${leads}`)).toEqual([
    'Navigation (desktop): null',
    'Search: search',
    'Timeline: timeline',
    'Health: health',
    'Today: today',
    'Calendar: calendar',
    'Gallery: gallery',
    'Lists (to-do, shopping, recipes, notes): lists',
    'Letters & cards: letters',
    'Inbox & email forwarding: inbox',
    'Newsletter: newsletter',
    'Folders & custom folders: null',
    'Family & contacts: family',
    'Settings: settings',
    'Phone and mobile companion (pwa and native app): null',
    'Privacy model (general): null',
  ]);
  const odd =
    'Kinhaven help — an introduction\nWords\n \nALONE\n\n- NOT A HEADING\n- x\n\nA1 \n- One  \n\n\nB2\nTwo';
  expect(cardsOf(odd)).toEqual([
    { topic: 'A1', body: '- One', view: null },
    { topic: 'B2', body: 'Two', view: null },
  ]);
});

test('a card leads to its view, an answer to all questions, and a place without a card shows nothing', () => {
  openHelpCard(99);
  openFaqCard(99);
  expect(document.querySelector('#helpVeil')).toBeNull();
  openHelpCard(7);
  expect(buttons()).toEqual(['Open Lists →', 'Close']);
  openHelpCard(10);
  expect(buttons()[0]).toBe('Open Newsletters →');
  openHelpCard(0);
  expect(buttons()).toEqual(['Close']);
  // It lies over everything, and Escape belongs to what is below.
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
  expect(document.querySelector('#helpVeil.show')).not.toBeNull();
  openFaqCard(19);
  expect(panel().querySelector('h2')?.textContent).toBe('I deleted a photo by mistake. Can I get it back?');
  panel().querySelector<HTMLElement>('.gold')!.click();
  expect([state.view, document.querySelector('#helpVeil.show')]).toEqual(['faq', null]);
});

test('the questions stand by their categories, folded again each time the view opens', () => {
  renderFaq();
  const shown = (): HTMLDetailsElement[] => [
    ...document.querySelectorAll<HTMLDetailsElement>('#faqInner details'),
  ];
  expect(shown()).toHaveLength(26);
  expect(document.querySelectorAll('#faqInner .vows p')).toHaveLength(PRIVACY_PROSE.length);
  expect([...document.querySelectorAll('#faqInner h2.label')].map((each) => each.textContent)).toEqual([
    'Getting started',
    'Your privacy & data',
    'Sharing & co-parenting',
    'Newsletters & family',
    'Health',
    'Troubleshooting',
    'Support',
  ]);
  shown()[3]!.open = true;
  renderFaq();
  expect(shown().some(({ open }) => open)).toBe(false);

  const row = { cat: '', q: '', a: html`Phones` };
  expect(_faqA({ ...row, aPaired: html`Both` }).markup).toBe('Both');
  expect([row, { ...row, mode: 'paired' }, { ...row, mode: 'phone' }].map(_faqShow)).toEqual([
    true,
    true,
    false,
  ]);
});

test('the answer about banners names the switch of the computer that it is read on', () => {
  const answer = (platform: string): string => {
    fakeBridge({}, { platform });
    startPage();
    return wordsOf(_faqA(APP_FAQ[24]!));
  };
  expect(answer('win32')).toContain('Settings → System → Notifications → Kinhaven in Windows');
  expect(answer('darwin')).toContain('System Settings → Notifications → Kinhaven → Allow Notifications');
  expect(answer('linux')).toContain('computer’s own switch: Notifications in its settings');
});

test.each([
  ['how do I invite the other parent', 'How do I share with a co-parent?'],
  ['add my husband', 'How do I share with a co-parent?'],
  ['how do I share a folder', 'How do I share with a co-parent?'],
  ['make a folder private', 'Folders & custom folders'],
  ['get a deleted photo back', 'I deleted a photo by mistake. Can I get it back?'],
  ['undelete', 'I deleted a photo by mistake. Can I get it back?'],
  ['restore a backup', 'Settings'],
  ['where is my family email address?', 'Inbox & email forwarding'],
  ['how do I log a dose', 'Health'],
  ['connect my phone', 'How do I get started?'],
  ['turn off notifications', 'Settings'],
  ['switch to a new laptop', 'How do I back up my data?'],
  ['move to a new computer', 'How do I back up my data?'],
  ['lost laptop', 'Settings'],
  ['my phone was lost', 'Settings'],
  ['phone stolen', 'What if my co-parent and I separate, or I lose access?'],
  ['go back to my own family', 'Can a device — or one of us — belong to two families?'],
  ['remove my ex', 'What if my co-parent and I separate, or I lose access?'],
])('“%s” is answered', (question, title) => {
  const best = hitsAmong(helpRecords(), queryOf(question)).slice(0, 4);
  expect(best.map((hit) => hit.title)).toContain(title);
});

test('every name that the help quotes stands in the app', () => {
  const files = readdirSync('src', { recursive: true, encoding: 'utf8' }).filter(
    (file) => /\.(ts|html)$/.test(file) && !/\.test\.ts$|texts.(app-help|faq)\.ts$/.test(file),
  );
  const app = files
    .map((file) => readFileSync(join('src', file), 'utf8'))
    .join('\n')
    .replaceAll('&amp;', '&');
  const quoted = [...APP_HELP.matchAll(/"([^"]+)"/g)].map(([, name = '']) => name);
  const bold = APP_FAQ.flatMap((row) => [..._faqA(row).markup.matchAll(/<b>([^<]+)<\/b>/g)]).map(
    ([, name = '']) => name,
  );
  const names = [...quoted, ...bold].map((name) => name.replaceAll('&amp;', '&').replace(/^\P{L}+ /u, ''));
  // The ways through a phone's or a system's own settings, and a question that one may ask.
  const elsewhere = (name: string): boolean => name.includes(' → ') || name.startsWith('how do I');
  expect(names.filter((name) => !elsewhere(name) && !app.includes(name))).toEqual([]);
});

test('a letter to the developers carries the version and the system, and nothing of the family', async () => {
  const bridge = fakeBridge({
    'system:info': () => Promise.reject(new Error('closing')),
    'shell:open': () => ({ ok: true }) as never,
  });
  await emailSupport();
  const [address = '', query = ''] = String(bridge.calls.at(-1)?.args[0]).split('?');
  const letter = new URLSearchParams(query);
  expect([address, letter.get('subject')]).toEqual([
    'mailto:support@kinhaven.example',
    'Kinhaven — help / feedback',
  ]);
  expect(letter.get('body')?.split('\n').slice(5)).toEqual([
    '— — — — — — — — — — — — — — — —',
    'The lines below just help us help you. They contain NO personal or family data.',
    'App: Kinhaven desktop',
    'Version: 1.0.0',
    'Platform: linux',
    '',
  ]);
});
