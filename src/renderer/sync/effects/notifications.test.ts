// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { NotifySettings } from '../../../shared/document';
import { fakeBridge } from '../../core/fake-bridge';
import { state } from '../../core/state';
import type { News } from '../arrivals';
import { _composeSyncNotifications } from './notifications';

const shown: { title: string; body: string }[] = [];
const nothing: News = { moments: 0, cal: 0, todoDone: [], list: 0, own: 0 };

beforeEach(() => {
  shown.length = 0;
  document.body.innerHTML = '<i id="toast"></i>';
  fakeBridge({
    notify: (notice) => {
      shown.push(notice as never);
      return { ok: true };
    },
  });
  state.config = { parentNames: { coparent: 'Ben' } };
  state.people = [];
});

test.each<[Partial<News>, [title: string, body: string][]]>([
  [{ moments: 1 }, [['Ben added a new moment', 'Open Kinhaven to take a look']]],
  [{ moments: 120 }, [['Family moments synced', '120 items arrived from your family']]],
  [{ todoDone: ['Bins'], list: 4 }, [['✓ Ben finished “Bins”', '']]],
  [{ todoDone: ['a', 'b', 'c', 'd'] }, [['✓ Ben finished 4 to-dos', 'a · b · c']]],
  [
    { moments: 3, cal: 2, list: 1, own: 1 },
    [
      ['Ben added 3 new moments', 'Open Kinhaven to take a look'],
      ['Ben updated the family calendar', '2 entries added or changed'],
      ['Ben updated your shared lists', '1 change'],
      ['📱 A moment from your phone landed', 'Safely in the family archive on this computer'],
    ],
  ],
])('a pass that brought %j', (news, notices) => {
  vi.spyOn(document, 'hasFocus').mockReturnValue(false);
  _composeSyncNotifications({ ...nothing, ...news });
  expect(shown).toEqual(notices.map(([title, body]) => ({ title, body })));

  shown.length = 0;
  vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  _composeSyncNotifications({ ...nothing, ...news });
  const words = document.getElementById('toast')?.textContent;
  expect([shown, words]).toEqual([[], `🔔 ${notices.map(([title]) => title).join(' · ')}`]);
  vi.restoreAllMocks();
});

test('what a parent turned off isn’t told', () => {
  const off = { master: true, moments: false, calendar: false, todos: false, ownUploads: false };
  state.config.notify = off as NotifySettings;
  _composeSyncNotifications({ moments: 1, cal: 1, todoDone: ['x'], list: 1, own: 1 });
  state.config.notify = { ...off, moments: true, master: false } as NotifySettings;
  _composeSyncNotifications({ ...nothing, moments: 1 });
  expect([shown, document.getElementById('toast')?.textContent]).toEqual([[], '']);
});
