import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { InboxItem } from '../../shared/document';
import { applyOp } from '../../shared/ops-reducer';
import { openFamily, startComputer, type Computer, type TestFamily } from './fake-computer';

const DAY = 86_400_000;

let family: TestFamily;
let mum: Computer;
let dad: Computer;
let heard: Map<Computer, number>;

beforeAll(async () => {
  family = await openFamily();
  vi.useFakeTimers({ toFake: ['Date'] });
});
afterAll(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  return family.relay.close();
});
beforeEach(async () => {
  family.relay.account().mail.clear();
  mum = await startComputer(family);
  dad = await startComputer(family);
  dad.state.config.isCoParent = true;
  heard = new Map();
});

/** Time passes between any two things that people do. */
async function at<T>(
  computer: Computer,
  act: (computer: Computer) => T,
  online = true,
  hasHeard = online,
): Promise<Awaited<T>> {
  vi.setSystemTime(Date.now() + 60_000);
  computer.use();
  if (hasHeard) computer.hear();
  const { fetch } = globalThis;
  let running = 0;
  globalThis.fetch = async (...request) => {
    running++;
    try {
      if (!online) throw new TypeError('fetch failed');
      return await fetch(...request);
    } finally {
      running--;
    }
  };
  const answer = await act(computer);
  // The relay is told without anybody waiting for it, one request after the other.
  for (let idle = 0; idle < 3; idle = running ? 0 : idle + 1)
    await new Promise((done) => setTimeout(done, 3));
  globalThis.fetch = fetch;
  return answer;
}

/** What one computer has to tell reaches the other, in the order in which it happened. */
function tell(from: Computer, to: Computer): Promise<void> {
  return at(to, () => {
    for (const op of from.state.listOps.slice(heard.get(from) ?? 0))
      applyOp(to.state, structuredClone(op), {
        now: Date.now,
        myRole: to.state.config.isCoParent ? 'coparent' : 'admin',
      });
    heard.set(from, from.state.listOps.length);
    to._applyTriageToInboxDesk();
  });
}

const find = (computer: Computer, subject: string) =>
  computer.state.inbox.find((item) => item.subject === subject);
const active = (computer: Computer) =>
  computer.state.inbox.filter((item) => !computer._inboxHandled(item)).map(({ subject }) => subject);

const deeds: { [name: string]: (computer: Computer, item: InboxItem) => Promise<unknown> } = {
  file(computer, item) {
    computer.markFiled(item, { folderName: 'School' });
    const tell = () => computer._emitTriageDesk(item.relayId, 'file', { folderName: 'School' });
    return computer.keepMail({ handled: [item], tell });
  },
  done(computer, item) {
    computer.markDone(item);
    return computer.keepMail({ handled: [item] });
  },
  remove(computer, item) {
    computer.dismissEmail(item);
    computer.state.inbox = computer.state.inbox.filter((each) => each !== item);
    return computer.keepMail({
      handled: [item],
      tell: () => computer._emitTriageDesk(item.relayId, 'delete'),
    });
  },
  reopen(computer, item) {
    computer.markReopened(item);
    return computer.keepMail({ tell: () => computer._emitTriageDesk(item.relayId, 'reopen') });
  },
};

test('what one device dealt with is active on none, whoever was offline and whatever arrived first', async () => {
  let seed = 7;
  const random = (below: number) => (seed = (seed * 48_271) % 0x7fffffff) % below;
  const dealtWith = new Set<string>();
  for (let mail = 0; mail < 30; mail++)
    await family.relay.receive({ from: 'a@b.example', subject: `${mail}`, text: `${mail}`, trusted: true });
  for (const computer of [mum, dad]) await at(computer, () => computer.checkEmail(true));

  for (let step = 0; step < 120; step++) {
    const [one, other] = random(2) ? [mum, dad] : [dad, mum];
    const online = random(3) > 0;
    const item = one.state.inbox[random(one.state.inbox.length)];
    const chance = random(10);
    if (chance < 3) await at(one, () => one.checkEmail(true), online);
    else if (chance < 5) await tell(one, other);
    else if (item && !one._inboxHandled(item)) {
      const deed = ['file', 'done', 'remove'][random(3)]!;
      dealtWith.add(item.subject!);
      await at(one, () => deeds[deed]!(one, item), online);
    }
  }
  for (const computer of [mum, dad, mum, dad]) await at(computer, () => computer.checkEmail(true));
  await tell(mum, dad);
  await tell(dad, mum);

  const waiting = Array.from({ length: 30 }, (_, mail) => `${mail}`).filter((mail) => !dealtWith.has(mail));
  expect(dealtWith.size).toBeGreaterThan(15);
  for (const computer of [mum, dad]) expect(new Set(active(computer))).toEqual(new Set(waiting));
});

test('an e-mail that comes back into the inbox stays there on all devices until somebody deals with it again', async () => {
  await family.relay.receive({ from: 'a@b.example', subject: 'Fair', text: 'Fair', trusted: true });
  for (const computer of [mum, dad]) await at(computer, () => computer.checkEmail(true));
  dad.state.config.folders = [{ id: 'f1', name: 'School' }];
  await at(mum, () => deeds.file!(mum, find(mum, 'Fair')!));
  await tell(mum, dad);
  expect(find(dad, 'Fair')).toMatchObject({ status: 'filed', folderName: 'School', folderId: 'f1' });
  // Whose own it isn't, that computer doesn't decide what the relay may drop.
  expect(find(dad, 'Fair')?.keepOnRelay).toBe(true);

  await at(mum, () => deeds.reopen!(mum, find(mum, 'Fair')!));
  await tell(mum, dad);
  for (const computer of [mum, dad]) await at(computer, () => computer.checkEmail(true));
  expect([active(mum), active(dad)]).toEqual([['Fair'], ['Fair']]);

  await at(dad, () => deeds.done!(dad, find(dad, 'Fair')!));
  await tell(dad, mum);
  expect([active(mum), active(dad)]).toEqual([[], []]);
  expect(find(dad, 'Fair')?.status).toBe('actioned');
});

test('an e-mail whose filing is heard of after the relay let it go is filed all the same, and can come back', async () => {
  await family.relay.receive({ from: 'a@b.example', subject: 'Fair', text: 'Fair', trusted: true });
  for (const computer of [mum, dad]) await at(computer, () => computer.checkEmail(true));
  await at(mum, () => deeds.file!(mum, find(mum, 'Fair')!));
  await at(dad, () => dad.checkEmail(true));
  expect(dad.state.inbox).toEqual([]);
  await tell(mum, dad);
  expect(find(dad, 'Fair')).toMatchObject({ status: 'filed', folderName: 'School' });
  await at(mum, () => deeds.reopen!(mum, find(mum, 'Fair')!));
  await tell(mum, dad);
  expect(active(dad)).toEqual(['Fair']);
});

test('who is done with an e-mail that the other parent has taken back is heard, also after a week offline', async () => {
  await family.relay.receive({ from: 'a@b.example', subject: 'Fair', text: 'Fair', trusted: true });
  for (const computer of [mum, dad]) await at(computer, () => computer.checkEmail(true));
  await at(mum, () => deeds.done!(mum, find(mum, 'Fair')!));
  await at(mum, () => deeds.reopen!(mum, find(mum, 'Fair')!));
  await at(dad, () => deeds.done!(dad, find(dad, 'Fair')!), false);
  expect(active(mum)).toEqual(['Fair']);
  const told = dad.state.listOps.length;
  for (const _ of 'ab') await at(dad, () => dad.checkEmail(true));
  expect(dad.state.listOps).toHaveLength(told + 1);
  await tell(dad, mum);
  expect([active(mum), active(dad)]).toEqual([[], []]);
});

test.each([
  ['its mailbox', false],
  ['the family', true],
])(
  'a computer that comes back after three weeks and asks %s first takes nothing from anybody’s inbox',
  async (_, hasHeard) => {
    const receivedAt = { Old: 12, Young: 5, Done: 4 };
    for (const [subject, days] of Object.entries(receivedAt))
      await family.relay.receive({
        from: 'a@b.example',
        subject,
        text: subject,
        trusted: true,
        receivedAt: Date.now() - days * DAY,
      });
    for (const computer of [mum, dad]) await at(computer, () => computer.checkEmail(true));
    await at(dad, () => deeds.done!(dad, find(dad, 'Done')!), false);
    for (const subject of Object.keys(receivedAt)) {
      await at(mum, () => deeds.file!(mum, find(mum, subject)!));
      await at(mum, () => deeds.reopen!(mum, find(mum, subject)!));
    }

    vi.setSystemTime(Date.now() + 21 * DAY);
    if (hasHeard) await tell(mum, dad);
    const look = async () => {
      await dad.checkEmail(true);
      await dad._inboxHousekeep();
    };
    await at(dad, look, true, hasHeard);
    if (!hasHeard) await tell(mum, dad);
    await at(dad, look);
    await tell(dad, mum);
    await at(mum, () => mum.checkEmail(true));
    expect(new Set(active(mum))).toEqual(new Set(['Done', 'Old', 'Young']));
    expect(new Set(active(dad))).toEqual(new Set(['Old', 'Young']));
  },
);

test('an e-mail that is tidied away here stays with the parent who took it back meanwhile', async () => {
  await family.relay.receive({ from: 'a@b.example', subject: 'Fair', text: 'Fair', trusted: true });
  for (const computer of [mum, dad]) await at(computer, () => computer.checkEmail(true));
  vi.setSystemTime(Date.now() + 20 * DAY);
  await at(mum, () => deeds.file!(mum, find(mum, 'Fair')!), false);
  await at(mum, () => deeds.reopen!(mum, find(mum, 'Fair')!), false);
  vi.setSystemTime(Date.now() + 11 * DAY);
  expect(await at(dad, () => dad._inboxHousekeep())).toBe(1);
  await tell(dad, mum);
  expect(active(mum)).toEqual(['Fair']);
});

test('read or unread is each parent’s own, and follows them to their other devices', async () => {
  await family.relay.receive({ from: 'a@b.example', subject: 'Fair', text: 'Fair', trusted: true });
  for (const computer of [mum, dad]) await at(computer, () => computer.checkEmail(true));
  const { id, relayId } = find(mum, 'Fair')!;
  await at(mum, () => mum.toggleRead(id));
  await tell(mum, dad);
  expect([mum, dad].map((each) => each._emailReadDesk(find(each, 'Fair')))).toEqual([true, false]);

  // Read on his phone.
  const read = { kind: 'email-triage-op', relayId, act: 'read', who: 'coparent', ts: Date.now() };
  applyOp(dad.state, read, {});
  expect(dad._emailReadDesk(find(dad, 'Fair'))).toBe(true);
  await at(dad, () => dad.toggleRead(find(dad, 'Fair')!.id));
  dad._applyTriageToInboxDesk();
  expect(dad._emailReadDesk(find(dad, 'Fair'))).toBe(false);
  expect(dad.state.listOps).toMatchObject([{ act: 'unread', who: 'coparent' }]);
});
