// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest';
import type { InboxItem } from '../../../shared/document';
import { fakeBridge } from '../fake-bridge';
import { provide } from '../hooks';
import { childOfRule, forgetSenderRule, learnSenderFolder, matchSenderRule } from './sender-rules';
import { state } from '../state';

const from = 'Hillview School <Office@Hillview.example>';
const sender = 'office@hillview.example';

beforeEach(() => {
  fakeBridge({ 'storage:set': () => true });
  state.config = { folders: [{ id: 'f_school' }, { id: 'f_sport' }] };
  state.memory = { senderRules: {} };
  state.family = [];
  state.listOps = [];
});

test('a sender gets stronger in one folder and starts again in another', () => {
  for (let i = 0; i < 3; i++) learnSenderFolder(from, 'f_school', 'School', 'EVERYONE');
  const school = matchSenderRule(sender)?.rule;
  expect(school).toMatchObject({ email: sender, folderId: 'f_school', hitCount: 3, child: null });

  learnSenderFolder(from, 'f_sport', 'Sport', 'Alma');
  expect(matchSenderRule(from)?.rule).toMatchObject({
    id: school?.id,
    createdAt: school?.createdAt,
    folderId: 'f_sport',
    hitCount: 1,
    child: 'Alma',
  });
  expect(state.listOps).toHaveLength(4);
  expect(state.listOps[3]).toMatchObject({ domain: 'memory', op: 'memrule', rule: { child: 'Alma' } });

  learnSenderFolder('no address', 'f_sport', 'Sport');
  learnSenderFolder(from, '', 'Sport');
  expect(state.listOps).toHaveLength(4);
});

test('a rule knows its child by the name that it has now', () => {
  state.family = [{ id: 'k1', name: 'Theo' }];
  learnSenderFolder(from, 'f_school', 'School', 'Theo');
  const { rule } = matchSenderRule(from)!;
  state.family[0]!.name = 'Theodore';
  expect(childOfRule(rule)).toBe('Theodore');
  state.family = [{ id: 'k2', name: 'Alma' }];
  expect(childOfRule(rule)).toBe('');
});

test('a rule sleeps while its folder is gone', () => {
  learnSenderFolder(from, 'f_school', 'School');
  state.config.folders = [];
  expect(matchSenderRule(from)).toBe(null);
  expect(state.memory.senderRules[sender]).toBeDefined();
});

test('forgetting a sender takes back the reason that the open e-mail shows', () => {
  const open: InboxItem = { id: 'i1', suggestion: { folder: 'School', folderReason: 'you have filed …' } };
  const drawn: InboxItem[] = [];
  provide({ openInboxItem: () => open, renderSuggestion: (item) => void drawn.push(item) });
  document.body.innerHTML = '<p id="toast"></p>';

  void forgetSenderRule(sender);
  expect([state.listOps.length, drawn.length, document.body.textContent]).toEqual([0, 0, '']);

  learnSenderFolder(from, 'f_school', 'School');
  void forgetSenderRule(sender);
  expect(state.memory.senderRules).toEqual({});
  expect(state.listOps.at(-1)).toMatchObject({ domain: 'memory', op: 'memdel', email: sender });
  expect(open.suggestion).toEqual({ folder: 'School', folderReason: '' });
  expect(drawn).toEqual([open]);
  expect(document.body.textContent).toMatch(/^Forgotten/);
});
