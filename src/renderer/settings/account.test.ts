// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { RelayStatus } from '../../shared/bridge/relay-account';
import type { Config } from '../../shared/document';
import { listenForActions } from '../core/actions';
import { listenForDialogs } from '../core/forms/dialogs';
import { answerQuestions } from '../core/fake-answers';
import { fakeBridge, type Answers, type FakeBridge } from '../core/fake-bridge';
import { provide } from '../core/hooks';
import { state } from '../core/state';
import { _sync } from '../core/sync-state';
import { _refreshCpSeat } from '../co-parent/seat';
import { settings } from '.';
import { answers as usual } from './fake-answers';
import { renderDesktopSettings } from './view';

const openPhone = vi.fn<() => void>();
const confirm = vi.fn<(question: string) => boolean>();
const alert = vi.fn<(message: string) => void>();

beforeAll(() => {
  listenForActions();
  listenForDialogs();
  settings();
  provide({
    openPhone,
    async refreshSyncStatus() {
      const { deleted } = await kinhaven.relay.status();
      Object.assign(_sync.relay, { deleted });
      return { active: null };
    },
  });
});
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  answerQuestions(confirm.mockReset().mockReturnValue(true), alert.mockReset());
  openPhone.mockReset();
  document.body.innerHTML = '<section id="view-settings"></section><p id="toast"></p>';
  Object.assign(state, { view: 'settings', family: [], people: [], listOps: [] });
  _sync.relay = { paired: true, url: '', account: '' };
});

const text = (selector: string): string =>
  document.querySelector(selector)?.textContent.replace(/\s+/g, ' ').trim() ?? '';
const control = (action: string): HTMLButtonElement =>
  document.querySelector<HTMLButtonElement>(`[data-do="${action}"]`)!;

/** The settings of a family whose second parent has joined. `seat` is what the relay says of his place after that. */
async function open(config: Config, answers: Answers, seat: object = { ok: false }): Promise<FakeBridge> {
  let isFirst = true;
  const bridge = fakeBridge({
    ...usual,
    'relay:coparent-status'() {
      if (!isFirst) return seat as never;
      isFirst = false;
      return { ok: true, joined: true, hasSecret: true, joinedAt: null };
    },
    ...answers,
  });
  state.config = config;
  await _refreshCpSeat();
  renderDesktopSettings();
  return bridge;
}

async function removeAccess(): Promise<void> {
  control('armRevokeCoParent').click();
  vi.advanceTimersByTime(600);
  control('armRevokeCoParent').click();
  await vi.waitFor(() => expect(control('armRevokeCoParent').disabled).toBe(false));
}

test('removing access takes two presses, and a sync pass in between hides none of it', async () => {
  const { calls } = await open({}, {});
  control('armRevokeCoParent').click();
  state.people = [{ id: 'p1', name: 'Nana' }];
  renderDesktopSettings();
  expect([text('[data-do="armRevokeCoParent"]'), text('#cpRevokeMsg')]).toEqual([
    '⚠️ Yes — lock their devices out',
    expect.stringMatching(/Click again to confirm\.$/),
  ]);
  vi.advanceTimersByTime(8000);
  expect([text('[data-do="armRevokeCoParent"]'), text('#cpRevokeMsg')]).toEqual(['Remove access…', '']);
  expect(calls.map(({ channel }) => channel)).not.toContain('relay:coparent-revoke');
});

const revoked = { ok: true, hadCpSecret: true, seatWasTaken: true } as const;
const old = { ...revoked, hadCpSecret: false };

test.each<{
  what: string;
  config?: Config;
  answer: object;
  /** How the relay describes the place right before. */
  seat?: object;
  rotate?: object;
  agrees?: boolean;
  exposed?: boolean;
  phone?: number;
  says: string;
}>([
  { what: 'frees the place', answer: revoked, says: '✓ Access removed — their devices can no longer sync' },
  {
    what: 'offers a new code when they hold the family’s own',
    answer: old,
    rotate: { ok: true, rotated: true },
    exposed: false,
    phone: 1,
    says: '✓ Access code changed — their devices lose access within a few minutes',
  },
  { what: 'warns who declines it', answer: old, agrees: false, exposed: true, says: 'can still sync until' },
  {
    what: 'asks again though the relay has forgotten',
    config: { cpKeyExposed: true },
    answer: revoked,
    rotate: { ok: false, error: 'Relay busy.' },
    exposed: true,
    says: 'Key change failed: Relay busy. Their machine can STILL sync — try Remove access again.',
  },
  {
    what: 'asks for nothing that an older relay has done already',
    config: { cpKeyExposed: true },
    answer: { ok: true, rotated: true },
    exposed: false,
    phone: 1,
    says: '✓ Access removed',
  },
  {
    what: 'remembers who holds the family’s code before the place goes, and says what isn’t known',
    answer: { ok: false, isUnknown: true },
    seat: { ok: true, joined: true, hasSecret: false, joinedAt: null },
    exposed: true,
    says: 'it isn’t known whether their access was removed',
  },
  {
    what: 'takes nothing away while the relay can’t say what they hold',
    answer: { ok: false, error: 'asked all the same' },
    config: { onboard: { coparent: 'auto' } },
    seat: { ok: false, error: 'You are offline.' },
    says: "Couldn't remove access: You are offline. Nothing changed — try again.",
  },
  {
    what: 'says what did not happen',
    config: { onboard: { coparent: 'auto' } },
    answer: { ok: false, error: 'Relay not paired' },
    says: "Couldn't remove access: Relay not paired. Nothing changed — try again.",
  },
])(
  'removing access $what',
  async ({ config = {}, answer, seat, rotate, agrees = true, exposed, phone, says }) => {
    confirm.mockReturnValue(agrees);
    const answers: Answers = {
      'relay:coparent-revoke': () => answer as typeof revoked,
      ...(rotate && { 'relay:rotate-token': () => rotate as { ok: true; rotated: true } }),
    };
    await open(config, answers, seat);
    await removeAccess();
    expect(text('#toast') + text('#cpRevokeMsg')).toContain(says);
    expect([state.config.cpKeyExposed, text('[data-do="armRevokeCoParent"]')]).toEqual([
      exposed,
      'Remove access…',
    ]);
    expect(state.config.onboard?.['coparent']).toBe('ok' in answer && answer.ok ? '' : 'auto');
    vi.advanceTimersByTime(600);
    expect(openPhone).toHaveBeenCalledTimes(phone ?? 0);
  },
);

test('a new access code is asked for once, and a failure changes nothing', async () => {
  const answers = [
    { ok: false as const, error: 'offline' },
    { ok: true as const, rotated: true as const },
  ];
  await open({ cpKeyExposed: true }, { 'relay:rotate-token': () => answers.shift()! });
  confirm.mockReturnValueOnce(false);
  control('changeFamilyKey').click();
  await vi.waitFor(() => expect(confirm).toHaveBeenCalledOnce());
  expect(answers).toHaveLength(2);
  for (const [says, exposed] of [
    ['Key change failed: offline — nothing changed, try again', true],
    ['✓ Access code changed — old devices lose access within a few minutes', false],
  ] as const) {
    control('changeFamilyKey').click();
    await vi.waitFor(() => expect(text('#toast')).toBe(says));
    expect([state.config.cpKeyExposed, control('changeFamilyKey').disabled]).toEqual([exposed, false]);
  }
});

test.each<[string | null, object, string, string]>([
  [null, {}, '', ''],
  ['DELET', {}, 'Not deleted — you need to type DELETE exactly.', ''],
  [
    'DELETE',
    { ok: false, isUnknown: true, error: 'No answer.' },
    'The relay’s answer was lost, so it isn’t known whether your account was deleted. This page says so once it is known; you can also ask again. The archive on this computer is untouched.',
    '',
  ],
  [' delete ', { ok: false, error: 'Relay not paired' }, 'Relay not paired — nothing was deleted.', ''],
  ['DELETE', { ok: true, unlinkedOnly: true }, '', 'Only this computer was disconnected'],
  ['DELETE', { ok: true, already: true }, '', 'had already been deleted — from another device'],
])('the family account and the answer %j', async (typed, answer, line, box) => {
  await open(
    { accountId: 'family' },
    {
      'relay:delete-account': () => answer as { ok: true },
      'relay:status': () => ({ deleted: 'already' in answer }) as RelayStatus,
    },
  );
  control('deleteFamilyAccount').click();
  if (typed !== null) document.querySelector<HTMLInputElement>('.dialog input')!.value = typed;
  document.querySelector<HTMLElement>(typed === null ? '.dialog .bare' : '.dialog [data-ok]')!.click();
  await vi.waitFor(() =>
    expect([text('#delAcctMsg'), alert.mock.calls.join()]).toEqual([line, expect.stringContaining(box)]),
  );
  const offered = ['deleteFamilyAccount', 'changeFamilyKey'].filter((action) => control(action));
  expect(offered).toHaveLength(box.includes('already') ? 0 : 2);
});
