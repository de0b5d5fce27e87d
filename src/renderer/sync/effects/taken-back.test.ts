// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { Newsletter } from '../../../shared/document';
import { listenForActions } from '../../core/actions';
import { answerQuestions } from '../../core/fake-answers';
import { fakeBridge } from '../../core/fake-bridge';
import { listenForDialogs, openDialog } from '../../core/forms/dialogs';
import { html } from '../../core/markup';
import { ensureLists, state } from '../../core/state';
import { _sync } from '../../core/sync-state';
import { askOfTakenBack } from '../../newsletter/taken-back';
import { noArrivals } from '../arrivals';
import { foldOp } from '../fold';
import { watchScheduled } from './taken-back';

const sendAt = new Date(2030, 5, 1, 9).getTime();
const asked = vi.fn<(question: string) => boolean | null>(() => false);
let jobs: object[];
let isReached: boolean;
let onLine: () => void;
let ts = Date.now();

listenForActions();
listenForDialogs();

beforeEach(() => {
  document.body.innerHTML = '';
  answerQuestions(asked);
  asked.mockClear();
  jobs = [{ jobId: 'june', sendAt, recipients: 2 }];
  isReached = true;
  onLine = () => undefined;
  fakeBridge({
    'storage:set': () => true,
    'relay:newsletter-scheduled'() {
      onLine();
      return { ok: isReached, jobs: jobs as never };
    },
  });
  _sync.relay = { paired: true, url: '', account: 'a' };
  const ids = ['sea', 'sun', 'lake'];
  const issue: Newsletter = {
    id: 'june',
    scheduledFor: sendAt,
    publishedEventIds: ids,
    items: ids.map((id) => ({ id, text: `The ${id}` })),
  };
  Object.assign(state, {
    lettersCards: { folders: {}, items: {} },
    config: { folders: [{ id: 'f' }], folderReach: { f: 'local' } },
    newsletters: [issue],
    listOps: [],
    family: [],
    people: ['Nana', 'Pop'].map((name) => ({
      id: name,
      name,
      email: `${name}@mail.example`,
      canReceive: true,
    })),
    events: [...ids, 'other'].map((id) => ({ id, text: id, photo: `/${id}.jpg` })),
  });
  ensureLists();
});

/** One pass. */
async function arrive(...ops: object[]): Promise<string[]> {
  const note = watchScheduled();
  for (const op of ops) await foldOp({ _role: 'admin', ts: ++ts, ...op }, noArrivals('admin'));
  note();
  await askOfTakenBack();
  return asked.mock.calls.splice(0).map(([question]) => question);
}
const gone = (eventId: string) => ({ kind: 'event-del', id: `d-${eventId}`, eventId });
const turned = (name: string, subscribed: boolean) => ({
  kind: 'people-nl-op',
  id: `${name}${ts}`,
  email: `${name}@mail.example`,
  subscribed,
});
const filed = (eventId: string, folderId: string | null) => ({
  kind: 'event-folder',
  id: `f${ts}`,
  eventId,
  folderId,
});

const aWhile = () => new Promise((resolve) => setTimeout(resolve, 700));

test('what other devices take back of a scheduled newsletter is asked about once, in one question', async () => {
  expect(await arrive(gone('other'))).toEqual([]);
  expect(await arrive(gone('sea'), filed('sun', 'f'), turned('Nana', false))).toEqual([
    expect.stringMatching(
      /^The moment “The sea” and 1 more were deleted .* They are in .*\n\nNana may still get .* 1 June 2030, 9:00 am/s,
    ),
  ]);
  expect(await arrive(gone('sea'), turned('Nana', true))).toEqual([]);
  expect(await arrive(gone('lake'))).toEqual([
    expect.stringMatching(/^The moment “The lake” was deleted .* It is in /),
  ]);
});

test('nothing is asked while a parent writes, nor of what has come back or been called off by then', async () => {
  const { close } = openDialog(html`<h2>A form</h2>`);
  const passes = [arrive(filed('sun', 'f')), arrive(filed('sun', null), gone('sea'))];
  await aWhile();
  const line = document.body.appendChild(document.createElement('input'));
  line.focus();
  close();
  await aWhile();
  // She writes on before the relay has answered.
  onLine = () => line.focus();
  line.blur();
  await vi.waitFor(() => expect(document.activeElement).toBe(line));
  await aWhile();
  expect(asked).not.toHaveBeenCalled();
  onLine = () => undefined;
  line.blur();
  expect((await Promise.all(passes)).flat()).toEqual([expect.stringMatching(/“The sea” was deleted/)]);

  jobs = [];
  expect(await arrive(gone('lake'))).toEqual([]);
});

test('a question outlasts a relay that can’t be reached and a click beside it, and each newsletter has its own', async () => {
  const [june] = state.newsletters as [Newsletter];
  june.publishedEventIds = ['sea'];
  const later = sendAt + 86_400_000;
  state.newsletters.push({ ...june, id: 'july', scheduledFor: later, publishedEventIds: ['lake'] });
  jobs.push({ jobId: 'july', sendAt: later, recipients: 2 });
  const [ofSea, ofLake] = ['“The sea” .* 1 Jun', '“The lake” .* 2 Jun'].map((words) =>
    expect.stringMatching(new RegExp(words)),
  );
  isReached = false;
  expect(await arrive(gone('sea'), gone('lake'))).toEqual([]);
  isReached = true;
  asked.mockReturnValueOnce(null);
  expect(await arrive()).toEqual([ofSea]);
  expect(await arrive()).toEqual([ofSea, ofLake]);
  expect(await arrive()).toEqual([]);
});
