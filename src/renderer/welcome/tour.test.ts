// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { fakeBridge } from '../core/fake-bridge';
import { provide } from '../core/hooks';
import { state } from '../core/state';
import { updateMissingInBackup } from '../notices/missing-in-backup';
import { endTour, startTour, tourBackupNow, tourStep } from './tour';

test('the first backup goes on while the cards are turned, and isn’t begun twice', async () => {
  let end: (answer: unknown) => void;
  const { kinhaven } = fakeBridge({ 'storage:set': () => true });
  const run = () => new Promise((resolve) => (end = resolve));
  Object.assign(globalThis, { kinhaven: { ...kinhaven, backup: { run } } });
  document.body.innerHTML = '<i id="toast"></i>';
  state.config = {};
  const button = () => {
    const found = document.querySelector<HTMLButtonElement>('[data-do=tourBackupNow]');
    return found && [found.disabled, found.textContent.trim()];
  };

  startTour('archive');
  expect(button()).toBeNull();
  tourStep(1);
  const ended = tourBackupNow();
  tourStep(-1);
  tourStep(1);
  expect(button()).toEqual([true, 'Choosing where…']);
  end!({ ok: true, verified: false });
  await ended;
  expect(button()).toEqual([false, '💾 Make my first backup']);
  expect(document.querySelector('#toast')?.textContent).toMatch(/^Backup didn’t finish: /);
  endTour();
  expect(state.config.tourSeen).toBe(true);
});

test('whoever makes the first backup hears which photos would be missing in it', () => {
  const { kinhaven } = fakeBridge({ 'storage:set': () => true });
  Object.assign(globalThis, { kinhaven: { ...kinhaven, backup: { run: () => undefined } } });
  let [toCome, isKnown] = [0, false];
  provide({ stillToCome: () => toCome, hasAskedForAll: () => isKnown });
  state.config = { archiveMachine: true };
  state.events = [];
  startTour('archive');
  tourStep(1);
  const line = () => {
    updateMissingInBackup();
    const found = document.querySelector<HTMLElement>('.missing-in-backup')!;
    return found.hidden ? '' : found.textContent;
  };
  expect(line()).toMatch(/only beginning to arrive/);
  toCome = 299;
  expect(line()).toMatch(/: 299 photos and videos\. A backup made now goes without them\./);
  [toCome, isKnown] = [0, true];
  state.events = [{ id: 'm', photo: '/m.jpg' }];
  expect(line()).toBe('');
  endTour();
});
