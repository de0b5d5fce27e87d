// Whoever hears the page or has only a keyboard gets everywhere: an accessibility checker looks at every view and dialog, and
// at the screens before them, on each computer of a family. On the way each form is written in and left again: it mustn't drop
// a word unasked.

import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { writeSampleFamily } from '../../tools/sample-family';
import { samplePhoto } from '../../tools/sample-photos';
import { launch, spawnHost } from './app';
import { act, handOver, isLive, joinedBy, localRelay, phoneOf } from './family';

/**
 * What opens from a view: the actions of the controls that lead there, one after the other. Behind `=` stands what tells one
 * such control from others. The view itself is looked at anyway.
 */
type Ways = { readonly [view: string]: readonly string[] };

const everywhere: Ways = {
  timeline: [
    'openComposer',
    'editFocusEvent',
    'deleteFocusEvent',
    'editFocusTodo',
    'openSaveToFolder _newFolderFromSaveTo',
    'editMomentPhoto',
    'editEvent',
    'addContext',
    'openFolderManager openFolderReachModal',
    'openFolderManager addNewFolder',
    'openNewFolderModal',
    'openPhone',
    'openSync relayShowAccept relayGenerate syncSetMode=folder syncUnpair',
    'switchView=health switchView=timeline followNudge',
  ],
  health: [
    'openHealthRecord setHrKind=appointment setHrKind=illness setHrKind=growth setHrKind=allergy setHrKind=document',
    'openHealthMed',
    'toggleHealthChildShare',
    'selectHealthKid=k-ava',
  ],
  today: ['todayMail=openEmailModal enlargePreview closeDialog useEmailAsCaption'],
  calendar: [
    'setCalView=month setCalView=week setCalView=agenda openBumpChooser',
    'setCalView=day openCalBlock',
    'addCalendarEventUI',
  ],
  gallery: ['chooseGalleryTab=gallery openNewGalleryFolder', 'chooseGalleryTab=all openDrawing'],
  lists: [
    'setListsTab=shopping newShopCat',
    'deleteShopCat',
    'setListsTab=notes noteToCalendar',
    'openNewCustomListModal',
    'setListsTab=custom-',
  ],
  recipes: [
    'openRecipeFolder newRecipeList',
    'renameRecipeList',
    'viewRecipeDesktop editRecipe',
    'shareRecipeFolder _recipeShareGoDesk=link',
    'openSharedLinksDesk',
  ],
  wishlist: ['newWishlistList', 'renameWishlistList'],
  letters: [
    'openWriteLetterModal',
    'lcNewFolder',
    'lcGo lcRenameFolder',
    'lcView',
    'lcMoveItem',
    'lcEditItem',
  ],
  inbox: [
    'emailSettings',
    'openInboxBlockedDesk',
    'leadToMail=openEmailModal allowKinhavenSuggestFromModal',
    'setInboxFilter=unread',
    'setInboxFilter=done',
  ],
  newsletter: ['buildNewsletter openNLMomentPicker', 'previewNewsletter', 'publishNow', 'publishLater'],
  family: [
    'openPeople openCoParentInvite sendCoParentInvite',
    'openChildEditor deleteChildFromModal',
    'openPerson deletePerson',
    'openPerson sendMemory switchShareTab=email promptAddShareContact',
    'addSubRow',
  ],
  settings: [
    'editAccountEmail',
    'editFolderVisibility=health setFolderVisModal=custom',
    'deleteFamilyAccount',
    'switchView=faq openFeatureDeckDesktop',
    'switchView=settings switchView=data openImportSource=google backToDataHub openImportSource=snapchat',
  ],
};

test(
  'nothing that a parent can open keeps anybody out, or drops what was written',
  { timeout: 300_000 },
  async () => {
    const relay = await localRelay();
    const userData = mkdtempSync(join(tmpdir(), 'kh-everywhere-'));
    onTestFinished(() => rmSync(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));
    await writeSampleFamily(join(userData, 'kinhaven-data'));
    const hers = await launch({ relay, userData });
    await isLive(hers);
    const phone = await phoneOf(hers, relay);
    const archive = await joinedBy(hers, relay, await phone.invite('archive'), { archiveMachine: true });
    const bytes = await samplePhoto('garden', 1, { width: 300, height: 200 });
    const attachments = [{ name: 'garden.jpg', type: 'image/jpeg', bytes }];
    const text = 'The garden is open again. '.repeat(60);
    await relay.receive({
      from: 'office@school.example',
      subject: 'Garden',
      text,
      attachments,
      trusted: true,
    });
    await relay.receive({ from: 'gran@new.example', subject: 'My new address', text: 'Write to me here.' });
    await hers.page.locator('#nav-inbox').click();
    await hers.page.locator('#checkMailBtn').click();
    await hers.page.getByText(text.slice(0, 24)).waitFor();

    const faults: string[] = [];
    const hersIs = await visitor(hers.page, 'hers', faults);
    const archiveIs = await visitor(archive.page, 'the archive', faults);
    await Promise.all([
      hersIs.walk(everywhere),
      archiveIs.walk({ timeline: ['openPhone'], settings: ['switchView=data openImportSource=snapchat'] }),
    ]);

    await act(hers.page, 'switchView', { view: 'search' });
    await hers.page.locator('#searchInput').fill('How do I back up?');
    await hersIs.follow('gotoSearchResult');
    await hers.page.evaluate(closeDialogs);
    spawnHost(hers.userData, { args: ['kinhaven://reply-newsletter/2026-11/k-ava'] });
    await hers.page.locator('#replyText').waitFor();
    await hersIs.look('reply');

    const { page } = await launch({ relay });
    const { look, follow, walk } = await visitor(page, 'his', faults);
    await look('welcome');
    await follow('openJoinDoor=archive joinBack openJoinDoor=coparent');
    const { joinUrl, accessCode } = await phone.invite('coparent');
    await page.locator('#joinInviteId').fill(joinUrl);
    await page.locator('#joinAccessCode').fill(accessCode);
    await page.locator('#joinSubmitBtn').click();
    await follow('tourStep=1 tourStep=1 tourStep=1 endTour closeDialog');
    await walk({ settings: ['switchView=data'] });
    await phone.call('POST', '/v1/coparent/revoke', {});
    await page.evaluate(async () => {
      for (let i = 0; i < 3; i++) await kinhaven.relay.pull();
    });
    await act(page, 'showReconnect');
    await look('disconnected');
    await follow('startOwnKinhaven doStartOwn');

    await handOver(hers);
    const hersThen = await visitor(hers.page, 'hers as the archive', faults);
    await hersThen.follow('switchView=settings switchView=data snapOpenIntro');

    // What only an accident brings. The last one takes the place of the whole app.
    const damage = (name: string) => () => writeFileSync(join(hers.dataDir, `${name}.json`), '{');
    for (const [accident, happens] of [
      ['out of a backup', () => rmSync(join(hers.dataDir, '_secrets.enc'))],
      ['damaged contacts', damage('people')],
      ['damaged pairing', damage('sync-meta')],
      ['damaged family', damage('config')],
    ] as const) {
      await hers.close();
      happens();
      await hers.restart();
      const after = await visitor(hers.page, accident, faults);
      await hers.page.locator('.modal-veil.show, #welcome .empty').waitFor();
      await after.look('at the start');
    }
    expect(faults).toEqual([]);
    expect(
      fieldsInCode().filter((id) => !seen.has(id)),
      'fields of forms that nothing above opens',
    ).toEqual([]);
  },
);

/** The ids of all fields that were on the screen. */
const seen = new Set<string>();

/** A form that is added later is named by its fields. */
function fieldsInCode(): string[] {
  const files = readdirSync('src/renderer', { recursive: true, encoding: 'utf8' });
  return files
    .filter((file) => file.endsWith('.ts') && !/\.(test|bench)\.ts$|fake-/.test(file))
    .flatMap((file) => {
      const code = readFileSync(join('src/renderer', file), 'utf8').replace(/^ *\/\/.*$/gm, '');
      const fields = /<(?:input|textarea)\b[^>]*?\bid="([\w-]+)"|dateField\(\s*\{[^}]*?\bid: '([\w-]+)'/g;
      return [...code.matchAll(fields)].map(([, id, day]) => (id ?? day)!);
    });
}

async function visitor(page: Page, whose: string, faults: string[]) {
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await page.evaluate(checker);

  /** Looks at the dialog in front, or else at the whole page. */
  async function look(where: string): Promise<void> {
    const found = await page.evaluate(async () => {
      const { axe } = globalThis as unknown as { axe: Checker };
      const place = [...document.querySelectorAll('.modal-veil.show, .veil.show')].at(-1) ?? document;
      const { violations } = await axe.run(place, { resultTypes: ['violations'], iframes: false });
      return violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html.slice(0, 200)}`));
    });
    faults.push(...found.map((fault) => `${whose}, ${where}: ${fault}`));
    const fields = page.locator('input[id], textarea[id]');
    for (const id of await fields.evaluateAll((all) => all.map((field) => field.id))) seen.add(id);
  }

  async function follow(way: string, from = ''): Promise<void> {
    let where = from;
    for (const step of way.split(' ')) {
      where += ` ${step}`;
      await page.waitForFunction(pressed, step, { timeout: 20_000 }).catch((cause: Error) => {
        throw new Error(`${whose}:${where} leads nowhere.`, { cause });
      });
      await page.evaluate(quiet);
      await look(where);
      const dropped = await page.evaluate(writeAndLeave);
      faults.push(...dropped.map((how) => `${whose}, ${where}: what was written is lost by ${how}`));
    }
  }

  async function walk(ways: Ways): Promise<void> {
    const views = page.locator('nav [data-do=switchView]').filter({ visible: true });
    for (const view of await views.evaluateAll((all) => all.map((each) => each.getAttribute('data-view')!))) {
      await follow(`switchView=${view}`);
      for (const way of ways[view] ?? []) {
        await follow(way, view);
        await page.evaluate(closeDialogs);
      }
    }
  }

  return { look, follow, walk };
}

const checker = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

interface Checker {
  run(place: Node, options: object): Promise<{ violations: { id: string; nodes: { html: string }[] }[] }>;
}

/** Presses the first such control of the dialog in front, or else of the page; false while there is none. */
function pressed(step: string): boolean {
  const [action, which] = step.split('=');
  const place = [...document.querySelectorAll('.modal-veil.show, .veil.show')].at(-1) ?? document;
  // An id that begins so was made by the clock.
  const isMadeOf = (value: string, start: string) => start.endsWith('-') && value.startsWith(start);
  const control = [...place.querySelectorAll<HTMLElement>(`[data-do="${action}"]`)].find(
    (each) =>
      each.checkVisibility() &&
      !each.matches(':disabled') &&
      (!which || Object.values(each.dataset).some((value) => value === which || isMadeOf(value!, which))),
  );
  control?.click();
  return !!control;
}

/**
 * Writes into each field of the dialog in front and leaves by every way that closes it. Answers the ways that took the words
 * along; whatever is asked, the dialog stays. What was only opened holds nobody up.
 */
function writeAndLeave(): string[] {
  const samples: Record<string, string> = {
    date: '2020-02-03',
    'datetime-local': '2020-02-03T10:20',
    time: '10:20',
    number: '7',
    email: 'nan@mail.example',
    url: 'https://mail.example',
  };
  const veil = [...document.querySelectorAll<HTMLElement>('.modal-veil.show, .veil.show')].at(-1);
  const ways: [string, () => unknown][] = [
    ['Escape', () => document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))],
    ['×', () => veil?.querySelector<HTMLElement>('[aria-label="Close"]')?.click()],
    ['a click beside', () => veil?.click()],
  ];
  const fields = [
    ...(veil?.querySelectorAll<HTMLInputElement>(
      'textarea, input:not([type=checkbox], [type=radio], [type=file], [type=range], [type=search])',
    ) ?? []),
  ].filter(
    (field) =>
      field.checkVisibility() &&
      !field.readOnly &&
      !field.disabled &&
      // It keeps its addresses and codes until it is opened again.
      !field.closest('#syncSheet') &&
      // A word that only confirms a deed.
      !/^[A-Z]+$/.test(field.placeholder),
  );
  const write = (field: HTMLInputElement, value: string): void => {
    field.value = value;
    field.dispatchEvent(new Event('input', { bubbles: true }));
  };
  const stay = (): boolean => {
    const no = [...document.querySelectorAll<HTMLElement>('.question ~ .end [data-no]')].at(-1);
    no?.click();
    return !!no;
  };
  const isAsking = !!document.querySelector('.question');
  void (globalThis as unknown as { pageMayClose: () => Promise<boolean> }).pageMayClose();
  if (!isAsking && stay()) return ['nothing, and the page stays all the same'];
  for (const field of fields) {
    const before = field.value;
    const words = samples[field.type] ?? 'Written and not saved';
    write(field, words);
    for (const [name, leave] of ways) {
      leave();
      if (!field.isConnected || field.value !== words) return [`${name} (${field.id || field.placeholder})`];
      stay();
    }
    write(field, before);
  }
  return [];
}

/** Settles once nothing on the page has changed for a moment. */
function quiet(): Promise<void> {
  return new Promise((resolve) => {
    let timer = setTimeout(resolve, 150);
    new MutationObserver(() => {
      clearTimeout(timer);
      timer = setTimeout(resolve, 150);
    }).observe(document.body, { subtree: true, childList: true });
  });
}

function closeDialogs(): void {
  for (let left = 10; left > 0; left--) {
    const veil = [...document.querySelectorAll<HTMLElement>('.modal-veil.show, .veil.show')].at(-1);
    if (!veil) return;
    const leave = [...veil.querySelectorAll('button')].find((each) => each.textContent === 'Don’t save');
    (leave ?? veil).click();
  }
  throw new Error('A dialog stays open.');
}
