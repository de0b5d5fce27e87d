// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { EmailPayload, RelayAnswer, ScheduledEmail } from '../../shared/bridge/relay-rail';
import type { Moment, Newsletter } from '../../shared/document';
import { listenForActions } from '../core/actions';
import { listenForDialogs } from '../core/forms/dialogs';
import { answerQuestions } from '../core/fake-answers';
import { fakeBridge, type FakeBridge } from '../core/fake-bridge';
import { call } from '../core/hooks';
import { state } from '../core/state';
import { _sync } from '../core/sync-state';
import { refresh, switchView } from '../core/views';
import { toggleNewsletterReady } from '../moments/newsletter';
import { newsletter as join } from './index';

join();
listenForActions();
listenForDialogs();

const jpeg = 'data:image/jpeg;base64,AAAA';
const nana = { id: 'nana', name: 'Nana', email: 'nana@mail.example', canReceive: true };

let bridge: FakeBridge;
let stored: Record<string, any>;
let disk: boolean;
let gone: string[];
let relay: RelayAnswer<{ sent: number; failed: number }>;
let jobs: ScheduledEmail[];
let relayTime = 0;
/** What happens while the system asks where to save. */
let onPick: () => void;
const asked = vi.fn<(question: string) => boolean | null>();

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(2026, 5, 20, 14, 59) });
  answerQuestions(asked);
  asked.mockReset().mockReturnValue(true);
  document.body.innerHTML = '<section id="view-newsletter"></section><i id="toast"></i>';
  onPick = () => undefined;
  [stored, disk, gone, relay, jobs] = [{}, true, [], { ok: true, sent: 1, failed: 0 }, []];
  bridge = fakeBridge({
    'storage:get': (key) => stored[key] ?? null,
    'storage:set': (key, value) => {
      if (disk) stored[key] = JSON.parse(JSON.stringify(value));
      return disk;
    },
    'image:data-url': ({ filePath }) =>
      gone.includes(filePath)
        ? { ok: false, error: 'gone' }
        : { ok: true, dataUrl: `${jpeg}${filePath.slice(1, -4)}` },
    'photos:is-there': (path) => !gone.includes(path),
    'photo:thumb': ({ path }) =>
      gone.includes(path)
        ? { ok: false, error: 'missing' }
        : { ok: true, dataUrl: `${jpeg}${path.slice(1, -4)}` },
    'photos:pick-and-import': () => ({
      ok: true,
      photos: [{ path: '/picked.jpg', name: '', takenAt: 0 }],
      errors: [],
    }),
    'newsletter:pick-place': () => {
      onPick();
      return { ok: true, filePath: '/june.pdf' };
    },
    'newsletter:export': ({ filePath }) => ({ ok: true, filePath }),
    'shell:open-path': () => '',
    'newsletter:image': () => ({ ok: false, error: 'no room' }),
    'qr:make': () => ({ ok: false, error: 'no' }),
    'shell:open': () => undefined,
    'relay:newsletter-send': () => relay,
    'relay:newsletter-schedule': () => relay,
    'relay:newsletter-scheduled': () => ({ ok: true, jobs }),
    'relay:newsletter-cancel': () => relay,
    'relay:time': () => relayTime,
  });
  _sync.relay = { paired: true, url: '', account: 'abcdefghij' };
  Object.assign(state, {
    config: { referralCode: 'AVA1' },
    family: [{ id: 'ava', name: 'Ava' }],
    people: [{ ...nana }],
    newsletters: [],
    view: 'timeline',
  });
  state.events = [
    moment('sun', { ts: '2026-06-09T10:00', kidId: 'ava' }),
    moment('sea', { ts: '2026-06-02T10:00' }),
    moment('old', { ts: '2026-05-31T10:00' }),
    moment('used', { newsletterPublished: true }),
    moment('silent', { text: ' ' }),
    moment('private', { folderId: 'health' }),
  ];
  switchView('newsletter');
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const at = <E extends HTMLElement = HTMLInputElement>(id: string) =>
  document.getElementById(id) as unknown as E;
const toast = () => at('toast').textContent;
const captions = () => [...document.querySelectorAll('textarea')].map(({ value }) => value.trim());
const mails = (channel = 'send') =>
  bridge.calls
    .filter((each) => each.channel === `relay:newsletter-${channel}`)
    .map(({ args }) => args[0] as EmailPayload & { sendAt?: number });

function moment(id: string, more: Partial<Moment> = {}): Moment {
  return { id, text: id, photo: `/${id}.jpg`, ts: '2026-06-05T10:00', ...more };
}

/** By its words; in the dialog on top when one is open. */
async function press(name: string): Promise<void> {
  const place = [...document.querySelectorAll('.dialog')].at(-1) ?? document;
  const named = [...place.querySelectorAll<HTMLElement>('button')].find(
    (each) => each.textContent?.trim() === name || each.getAttribute('aria-label') === name,
  );
  if (!named) throw new Error(`No "${name}" in ${place.textContent}`);
  named.click();
  await vi.advanceTimersByTimeAsync(20);
}

async function generate(month = '2026-5', child = 'all'): Promise<void> {
  [at('nlMonth').value, at('nlKid').value] = [month, child];
  await press('Generate');
}

function type(field: HTMLInputElement | HTMLTextAreaElement, value: string): void {
  field.value = value;
  field.dispatchEvent(new Event('input', { bubbles: true }));
}

test('a month of captioned photos becomes a draft, oldest first, of all or of one child', async () => {
  expect([...document.querySelectorAll('#nlMonth option')].map((each) => each.textContent)).toEqual([
    'June 2026',
    'May 2026',
  ]);
  await generate();
  expect([captions(), at('nlTitle').textContent]).toEqual([['sea', 'sun'], 'The Family']);
  await generate('2026-5', 'ava');
  expect([captions(), at('nlTitle').textContent]).toEqual([['sun'], 'Ava News']);
  await generate('2026-4', 'ava');
  expect([captions(), toast()]).toEqual([['sun'], 'No captioned moments with photos that month yet']);
  // What the page says of itself leaves the choice; whoever comes back begins anew.
  refresh('newsletter');
  expect([at('nlMonth').value, at('nlKid').value]).toEqual(['2026-4', 'ava']);
  switchView('timeline');
  switchView('newsletter');
  expect([at('nlMonth').value, at('nlKid').value]).toEqual(['2026-5', 'all']);
});

test('on the first of a month the newsletter of the month before is laid out', async () => {
  vi.setSystemTime(new Date(2026, 6, 1, 9));
  switchView('newsletter');
  expect([...at('nlMonth').querySelectorAll('option')].map((each) => each.textContent)).toContain(
    'July 2026',
  );
  await press('Generate');
  expect(captions()).toEqual(['sea', 'sun']);
});

test('a draft is written on, taken apart and added to', async () => {
  await generate();
  type(at<HTMLTextAreaElement>('nlcap0'), 'The sea!');
  await press('Delete photo');
  await press('＋ Add photo');
  await press('＋ Add text');
  await press('Remove moment');
  expect(captions()).toEqual(['sun', '', '']);
  expect(document.querySelectorAll('article img')).toHaveLength(2);

  await press('🖼 Add from my moments');
  const [tile] = document.querySelectorAll<HTMLElement>('.nl-picks button');
  expect(tile!.textContent!.trim()).toBe('sea');
  tile!.click();
  tile!.click();
  await vi.advanceTimersByTimeAsync(20);
  expect(captions()).toEqual(['sea', 'sun', '', '']);
  expect(document.querySelector('.nl-picks')!.textContent).toContain('No other captioned moments');
});

test('a draft is kept with its words, and taken up again with the photos that are still there', async () => {
  asked.mockReturnValue(false);
  await generate();
  type(at<HTMLTextAreaElement>('nlcap0'), 'The sea');
  disk = false;
  // What is written can't be kept, and so nothing takes its place.
  await generate('2026-4');
  expect(captions()).toEqual(['The sea', 'sun']);
  await press('💾 Save');
  expect(toast()).toMatch(/^⚠️ Couldn’t write this draft to your disk/);
  disk = true;
  await press('💾 Save');
  expect(toast()).toBe('💾 Draft saved — you can come back and finish it later');
  expect(JSON.stringify(stored)).not.toContain('base64');
  type(at<HTMLTextAreaElement>('nlcap0'), 'The sea!');
  // The power may go.
  await vi.advanceTimersByTimeAsync(3020);
  expect(JSON.stringify(stored)).toContain('The sea!');
  await generate('2026-4');
  expect(captions()).toEqual(['old']);

  // Used on another computer, so that the month has nothing new; and one photo was deleted.
  for (const each of state.events) each.newsletterPublished = true;
  gone = ['/sun.jpg'];
  switchView('newsletter');
  // A click beside the question neither restores nor starts afresh.
  asked.mockReturnValue(null);
  await generate();
  expect(captions()).toEqual(['old']);
  asked.mockReturnValue(false);
  await generate();
  expect(toast()).toBe('What was ready that month is in a newsletter already');
  asked.mockReturnValue(true);
  await generate();
  expect(captions()).toEqual(['The sea!', 'sun']);
  expect(document.querySelector('.nl-hint')!.textContent).toContain('✓ USED');
  expect(document.querySelectorAll('article img')).toHaveLength(1);
  expect(toast()).toBe('1 photo of this draft can’t be found in your archive');
});

test('of drafts out of a backup that others wrote into, what is one comes back', async () => {
  const items = [null, { id: 'sea', text: 'The sea', img: 'https://far.example/a.png' }];
  const draft = (month: number) => `kh-nl-draft-2026-${month}-all`;
  stored['newsletterDrafts'] = {
    [draft(5)]: { items, meta: { title: 'June' }, savedAt: 1 },
    [draft(4)]: { items: 'none', meta: {} },
    [draft(3)]: null,
  };
  vi.resetModules();
  const drafts = await import('./saved-drafts');
  expect(await drafts.itemsOfDrafts()).toEqual([{ id: 'sea', text: 'The sea' }]);
  expect(drafts.monthsOfDrafts()).toEqual([[2026, 5]]);
});

test('each address that wants it gets one mail, however often the button is pressed', async () => {
  state.people = [
    nana,
    { ...nana, id: 'grandad', email: 'NANA@mail.example' },
    { id: 'off', email: 'off@mail.example', canReceive: false },
    { id: 'teacher', email: 'teacher@mail.example' },
    { id: 'pete', name: 'Pete', email: 'pete@mail.example', canReceive: true },
  ];
  await generate();
  await press('📤 Publish');
  document.querySelector<HTMLElement>('[data-email="pete@mail.example"]')!.click();
  for (const name of ['off', 'teacher'])
    document.querySelector<HTMLElement>(`[data-email="${name}@mail.example"]`)!.click();
  expect(toast()).toMatch(/^Their newsletter is off/);
  const go = at('pubGo');
  go.click();
  go.click();
  await vi.advanceTimersByTimeAsync(20);
  expect(mails()).toMatchObject([{ to: ['NANA@mail.example'], subject: 'The Family — June 2026' }]);
  expect(toast()).toBe('✓ Sent to 1 recipient');
  expect(state.newsletters).toMatchObject([{ publishedEventIds: ['sea', 'sun'], sent: true }]);
  expect(state.events.map(({ newsletterPublished }) => !!newsletterPublished).slice(0, 3)).toEqual([
    true,
    true,
    false,
  ]);
  expect(stored['newsletterDrafts']).toEqual({});

  // Somebody was forgotten: only they get it now.
  await press('📤 Publish');
  [at('pubName').value, at('pubEmail').value] = ['Lena', ' Lena@Mail.example '];
  // She isn't on the list yet, and mustn't be forgotten again.
  await press('📤 Publish now');
  expect([toast(), mails().length]).toEqual(['✓ Added to your contacts', 1]);
  expect(state.listOps.at(-1)).toMatchObject({ kind: 'people-op', person: { name: 'Lena' } });
  [at('pubEmail').value] = ['LENA@mail.example'];
  await press('＋ Add');
  expect([toast(), state.people.at(-1)]).toEqual([
    'Already in the list',
    expect.objectContaining({ name: 'Lena', email: 'lena@mail.example', canReceive: true }),
  ]);
  asked.mockReturnValue(null);
  await press('📤 Publish now');
  expect(mails()).toHaveLength(1);
  asked.mockReturnValue(false);
  relay = { ok: true, sent: 1, failed: 1 };
  await press('📤 Publish now');
  expect([mails()[1]!.to, toast()]).toEqual([['lena@mail.example'], '✓ Sent to 1 recipient · 1 failed']);
  expect(asked.mock.lastCall).toEqual([expect.stringMatching(/^1 of them already have this newsletter/)]);

  // Only how many missed it is known, and so all may have it again.
  asked.mockReturnValue(true);
  relay = { ok: true, sent: 2, failed: 0 };
  await press('📤 Publish');
  await press('📤 Publish now');
  expect([mails()[2]!.to.length, asked.mock.lastCall]).toEqual([
    2,
    [expect.stringMatching(/^This newsletter didn’t reach 1 of the 2 it was sent to/)],
  ]);
});

test('what is deleted while a parent looks for a place for the PDF isn’t in it', async () => {
  await generate();
  onPick = () => void (state.config.deletedMoments = { sea: 1 });
  state.events.splice(1, 1);
  await press('PDF');
  const { html, filePath } = bridge.calls.findLast(({ channel }) => channel === 'newsletter:export')!
    .args[0] as { html: string; filePath: string };
  expect([filePath, /sun/.test(html), /sea/.test(html)]).toEqual(['/june.pdf', true, false]);
  // 460 pixels of the page at 300 dots an inch.
  const printed = bridge.calls.findLast(
    ({ channel, args }) => channel === 'photo:thumb' && 'maxWidth' in (args[0] as object),
  );
  expect(printed!.args).toMatchObject([{ path: '/sun.jpg', maxWidth: 1438 }]);
  expect(toast()).toBe(
    'Saved ✓ — PDF ready to share · 1 moment left out: deleted, made private or taken out since',
  );
  expect(state.newsletters).toMatchObject([{ publishedEventIds: ['sun'] }]);
});

test('a moment that is left out of the newsletter on the timeline isn’t in the one that was laid out before', async () => {
  await generate();
  await toggleNewsletterReady('sea');
  await press('📤 Publish');
  await press('📤 Publish now');
  expect(mails()[0]!.html).toMatch(/^(?!.*sea).*sun/s);
  expect(toast()).toBe('✓ Sent to 1 recipient · 1 moment left out: deleted, made private or taken out since');
  expect(state.newsletters).toMatchObject([{ publishedEventIds: ['sun'] }]);
});

test('a newsletter that was saved as a PDF is never taken for a mail, and a mail counts more', async () => {
  const hint = () => document.querySelector('.nl-hint b')?.textContent;
  await generate();
  await press('PDF');
  expect(hint()).toBe('✓ SAVED AS A PDF');
  // Taken up again, as after a restart.
  await generate();
  expect(hint()).toBe('✓ SAVED AS A PDF');
  asked.mockClear();
  await press('📤 Publish');
  await press('📤 Publish now');
  expect([asked.mock.calls, mails().length, hint()]).toEqual([[], 1, '✓ SENT']);
  await press('PDF');
  expect(hint()).toBe('✓ SENT');
});

test('a newsletter waits at the relay until its time, and can be called off', async () => {
  await generate();
  await press('⏳ Publish later');
  expect(at('pubAt').value).toBe('2026-06-20T15:00');
  const soon = async (seconds: number) => {
    vi.setSystemTime(new Date(2026, 5, 21, 9).getTime() - seconds * 1000);
    at('pubAt').value = '2026-06-21T09:00';
    await press('⏳ Schedule');
  };
  await soon(59);
  expect([toast(), mails('schedule')]).toEqual(['Pick a time at least a minute from now', []]);
  const sendAt = new Date(2026, 5, 21, 9).getTime();
  jobs = [{ jobId: 'j1', subject: 'The Family — June 2026', sendAt, recipients: 1 }];
  await soon(61);
  expect(mails('schedule')).toMatchObject([{ sendAt, to: [nana.email] }]);
  expect(toast()).toBe('✓ Scheduled for 21 June 2026, 9:00 am');
  expect(at('pubJobs').textContent).toMatch(/The Family — June 2026\s+21 June 2026, 9:00 am · 1 recipient\s/);

  // The second half of a double click finds "Publish now" in its place.
  asked.mockReturnValue(false);
  await press('📤 Publish now');
  expect(mails()).toEqual([]);

  asked.mockReturnValue(true);
  jobs = [];
  document.querySelector<HTMLElement>('#pubJobs button')!.click();
  await vi.advanceTimersByTimeAsync(20);
  expect([at('pubJobs').hidden, state.newsletters.length]).toEqual([true, 1]);
  // It can be taken up again even after a restart.
  expect(stored['newsletterDrafts']).toMatchObject({
    'kh-nl-draft-2026-5-all': { items: [{ text: 'sea' }, { text: 'sun' }], meta: { title: 'The Family' } },
  });
  asked.mockClear();
  await press('📤 Publish now');
  expect([mails().length, asked.mock.calls]).toEqual([1, []]);
});

test('a moment that is deleted while its newsletter waits leaves the sheet here, which says that it still goes out', async () => {
  await generate();
  await press('⏳ Publish later');
  at('pubAt').value = '2026-06-21T09:00';
  await press('⏳ Schedule');
  await press('Close');
  state.config.deletedMoments = { sea: 1 };
  state.events.splice(1, 1);
  switchView('newsletter');
  expect(captions()).toEqual(['sun']);
  expect(document.querySelectorAll('.nl-hint')[1]!.textContent).toBe(
    '1 moment left out: deleted, made private or taken out since. It is in the newsletter that is scheduled for 21 June 2026, 9:00 am, and still goes out with that. To keep it back, cancel that newsletter.',
  );
});

test('a newsletter that the other parent calls off is nobody’s scheduled one any more', async () => {
  const hint = () => document.querySelector('.nl-hint b')!.textContent;
  await generate();
  await press('⏳ Publish later');
  at('pubAt').value = '2026-06-21T09:00';
  const sendAt = new Date(2026, 5, 21, 9).getTime();
  const job = { jobId: 'j1', subject: 'The Family — June 2026', sendAt, recipients: 1 };
  jobs = [job];
  await press('⏳ Schedule');
  await press('Close');
  jobs = [];
  // It went out by the relay's clock, and this computer's is slow.
  relayTime = sendAt;
  dispatchEvent(new Event('focus'));
  await vi.advanceTimersByTimeAsync(20);
  expect(hint()).toBe('⏳ SCHEDULED');
  relayTime = sendAt - 1;
  // Who has been removed from the family goes on in an account that never knew of it.
  _sync.relay.account = 'hisownaccount';
  dispatchEvent(new Event('focus'));
  await vi.advanceTimersByTimeAsync(20);
  expect(hint()).toBe('⏳ SCHEDULED');
  _sync.relay.account = 'abcdefghij';
  dispatchEvent(new Event('focus'));
  await vi.advanceTimersByTimeAsync(20);
  expect([hint(), toast()]).toEqual([
    '● CALLED OFF',
    'Your scheduled newsletter was called off on another computer',
  ]);
  expect(Object.keys(stored['newsletterDrafts'] as object)).toEqual(['kh-nl-draft-2026-5-all']);

  // There the draft can't be.
  Object.assign(state, { newsletters: [] });
  stored['newsletterDrafts'] = {};
  jobs = [job];
  switchView('newsletter');
  await vi.advanceTimersByTimeAsync(20);
  document.querySelector<HTMLElement>('#nlJobs button')!.click();
  await vi.advanceTimersByTimeAsync(20);
  expect(toast()).toContain('on the computer where it was made');
});

test('a called-off newsletter of one child comes back as theirs, and goes out without being taken for a sent one', async () => {
  const hint = () => document.querySelector('.nl-hint b')!.textContent;
  await generate('2026-5', 'ava');
  await press('⏳ Publish later');
  at('pubAt').value = '2026-06-21T09:00';
  const sendAt = new Date(2026, 5, 21, 9).getTime();
  jobs = [{ jobId: 'j1', subject: 'Ava News — June 2026', sendAt, recipients: 1 }];
  await press('⏳ Schedule');
  expect([hint(), state.newsletters[0]]).toMatchObject([
    '⏳ SCHEDULED',
    { kidId: 'ava', scheduledFor: sendAt },
  ]);
  jobs = [];
  document.querySelector<HTMLElement>('#pubJobs button')!.click();
  await vi.advanceTimersByTimeAsync(20);
  expect([hint(), stored['newsletters']]).toMatchObject(['● CALLED OFF', [{ calledOff: true, sent: true }]]);
  await press('Close');

  await generate('2026-5', 'ava');
  expect([captions(), hint()]).toEqual([['sun'], '● CALLED OFF']);
  asked.mockClear();
  await press('📤 Publish');
  await press('📤 Publish now');
  expect([mails().length, asked.mock.calls, hint()]).toEqual([1, [], '✓ SENT']);
});

test('what can’t be sent leaves everything as it was', async () => {
  const publish = async () => {
    await press('📤 Publish now');
    return toast();
  };
  await generate();
  await press('📤 Publish');
  state.people = [];
  expect(await publish()).toBe('Pick at least one recipient');
  state.people = [nana];
  _sync.relay.account = '';
  expect(await publish()).toMatch(/^Your family email address isn't registered yet/);
  _sync.relay.account = 'abcdefghij';
  relay = { ok: false, error: 'The relay rests' };
  expect(await publish()).toBe('Send failed: The relay rests');
  relay = { ok: true, sent: 0, failed: 1 };
  expect(await publish()).toBe('Send failed: none of these addresses took it');
  gone = ['/sea.jpg'];
  expect(await publish()).toMatch(/^Publish error: One of the photos has been changed or deleted/);
  at('nlPdf').click();
  await vi.advanceTimersByTimeAsync(20);
  expect(toast()).toMatch(/^Export failed: One of the photos has been changed or deleted/);
  gone = [];
  relay = { ok: false, authLost: true, error: 'Locked out' };
  expect([await publish(), asked.mock.lastCall]).toEqual(['Locked out', ['Locked out\n\nReconnect now?']]);
  expect([state.newsletters, Object.keys(stored['newsletterDrafts'])]).toEqual([
    [],
    ['kh-nl-draft-2026-5-all'],
  ]);
  expect(at('pubGo').disabled).toBe(false);
});

test('a phone’s issue goes to the subscribers, with the photos of this computer', async () => {
  const issue: Newsletter = { id: 'n', items: [{ id: 'sea', text: 'Sea', imgs: [''], files: ['/sea.jpg'] }] };
  const send = () => call('sendArchivedNewsletter', issue);
  state.people = [];
  expect(await send()).toEqual({ ok: false, error: 'no subscribers' });
  state.people = [nana, { id: 'pete', email: 'pete@mail.example' }];
  state.config.disabledNewsletterSubscribers = [nana.email];
  // Imported photos aren't marked for a newsletter; this one was chosen on the phone.
  for (const each of state.events) each.newsletterExclude = true;
  expect(await send()).toMatchObject({ ok: true, sent: 1 });
  expect(mails()).toMatchObject([
    {
      subject: 'Family newsletter',
      to: [nana.email],
      attachments: [{ content: 'AAAAsea', contentId: 'nlimg0_0' }],
    },
  ]);
  _sync.relay.account = '';
  expect(await send()).toEqual({ ok: false, error: 'inbox not set' });
});

test('a birthday card shows the newest moment that its receiver was part of and that is neither private nor of somebody’s health', async () => {
  // A day late.
  Object.assign(state.people[0]!, { name: 'Nana & Co', dob: '1959-06-19' });
  state.events = [
    moment('a', { ts: '2026-01-01T10:00', tags: ['nana'] }),
    moment('b', { ts: '2026-02-01T10:00', tags: ['nana'], text: 'Hats <3' }),
    moment('present', { ts: '2026-03-01T10:00', tags: ['nana'], folderId: 'presents' }),
    moment('ill', { ts: '2026-02-02T10:00', tags: ['nana'], type: 'health-record', scope: 'shared' }),
  ];
  state.config.folderVisibility = { presents: { visibility: 'custom' } };
  await call('birthdayMemory', 'nana');
  await press('🖼 Save image to post');
  expect(toast()).toBe('Could not make image: no room');
  const { html, name } = bridge.calls.at(-1)!.args[0] as { html: string; name: string };
  const page = new DOMParser().parseFromString(html, 'text/html');
  expect(name).toBe('happy-birthday-nana-co');
  expect(page.body.textContent!.replace(/\s+/g, ' ')).toMatch(
    /Happy Birthday, Nana & Co! 67 today · with love from Ava "Hats <3" Made with/,
  );
  expect(page.querySelector('img')!.getAttribute('src')).toBe(`${jpeg}b`);

  // It was made before this, and would leave only now.
  const asked = bridge.calls.length;
  for (const folderId of ['presents', 'health']) {
    state.events[1]!.folderId = folderId;
    await press('🖼 Save image to post');
    expect([toast(), bridge.calls.length]).toEqual([expect.stringContaining('make the card anew'), asked]);
  }
});

test('a birthday card is mailed with its own words, to whom it is for and nobody who wasn’t ticked', async () => {
  state.people.push({ id: 'coach', name: 'Coach', email: 'coach@mail.example', canReceive: true });
  const mailed = async () => {
    await press('Send to selected');
    const { searchParams, pathname } = new URL(bridge.calls.at(-1)!.args[0] as string);
    return [decodeURIComponent(pathname), searchParams.get('subject'), searchParams.get('body'), toast()];
  };
  const tick = (id: string) => document.querySelector<HTMLElement>(`#shareList [value="${id}"]`)!.click();
  await call('birthdayMemory', 'nana');
  await press('✉ Email list');
  const words = ['Happy birthday Nana! 🎂', 'Happy birthday Nana! 🎂 With love from Ava.'];
  const tip = 'Tip: tap "Save image to post" first, then attach it';
  expect(await mailed()).toEqual([nana.email, ...words, tip]);
  tick('coach');
  await press('📤 Social');
  await press('✉ Email list');
  expect((await mailed())[0]).toBe('nana@mail.example,coach@mail.example');
  tick('coach');
  tick('nana');
  await press('Send to selected');
  expect(toast()).toBe('Select at least one contact');
});

test.each([
  ['here', 'April'],
  ['on another computer', 'May'],
])('a newsletter that is called off %s can be taken up again at once', async (where, name) => {
  const months = () => [...at<HTMLSelectElement>('nlMonth').options].map(({ text }) => text);
  const month = `${name} 2026`;
  state.events.push(moment('spring', { ts: '2026-04-30T10:00' }));
  refresh('newsletter');
  await generate(name === 'April' ? '2026-3' : '2026-4');
  await press('⏳ Publish later');
  at('pubAt').value = '2026-06-21T09:00';
  const sendAt = new Date(2026, 5, 21, 9).getTime();
  jobs = [{ jobId: 'j1', subject: `The Family — ${month}`, sendAt, recipients: 1 }];
  await press('⏳ Schedule');
  await press('Close');
  switchView('timeline');
  switchView('newsletter');
  await vi.advanceTimersByTimeAsync(20);
  expect(months()).not.toContain(month);
  jobs = [];
  relayTime = sendAt - 1;
  if (where === 'here') document.querySelector<HTMLElement>('#nlJobs button')!.click();
  else dispatchEvent(new Event('focus'));
  await vi.advanceTimersByTimeAsync(20);
  expect(months()).toContain(month);
});
