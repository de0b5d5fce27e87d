import { expect, test, vi } from 'vitest';
import { fakeBridge } from '../../core/fake-bridge';
import { state } from '../../core/state';
import { distrustSender, letWritersIn, trustedSenders, trustSender } from './trusted';

test('the relay’s list is read before it is changed, and changes made at once don’t undo each other', async () => {
  const said: string[] = [];
  const toast = {
    classList: { add: () => undefined },
    set textContent(words: string) {
      said.push(words);
    },
  };
  vi.stubGlobal('document', { getElementById: (id: string) => (id === 'toast' ? toast : null) });
  state.config = { emailAllowlist: ['stale@old.example'], inboxAddress: 'kinhaven-1@in.example' };
  let relay: string[] | null = null;
  fakeBridge({
    'storage:set': () => true,
    'relay:allowlist': () => relay && { allow: relay },
    'relay:allowlist-set': (allow) => relay && { allow: (relay = [...allow]) },
  });
  expect(await trustSender('nana@mail.example')).toBe(false);
  expect(said.at(-1)).toMatch(/^Can’t reach the relay/);
  expect(trustedSenders()).toEqual(['stale@old.example']);

  relay = ['a@phone.example', 'b@phone.example', 'c@phone.example'];
  await Promise.all([
    trustSender('nana@mail.example'),
    distrustSender('a@phone.example'),
    distrustSender('b@phone.example'),
  ]);
  expect([relay, trustedSenders()]).toEqual(Array(2).fill(['c@phone.example', 'nana@mail.example']));
  relay!.push('d@phone.example');
  expect(await trustSender('nana@mail.example')).toBe(true);
  expect(said.at(-1)).toBe('Already in list');
  relay = null;
  await distrustSender('c@phone.example');
  expect([said.at(-1), trustedSenders().length]).toEqual(['Could not save — try again', 3]);

  relay = ['c@phone.example', 'nana@mail.example'];
  await distrustSender('nana@mail.example');
  // A newsletter goes to both.
  await letWritersIn(['nana@mail.example', 'ed@mail.example']);
  expect(relay).toEqual(['c@phone.example', 'ed@mail.example']);
  vi.unstubAllGlobals();
});
