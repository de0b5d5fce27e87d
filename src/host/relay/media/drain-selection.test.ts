import { expect, test } from 'vitest';
import type { MediaEntry } from '../../../shared/media-objects';
import { _drainWatermark, selectMedia, type Known } from './drain-selection';

/** `phone m1@5`: what a phone published as m1 at the time 5; `archive`: what the family's archive computer did. */
function listing(text: string): MediaEntry[] {
  return text.split(', ').map((each) => {
    const [from, entry] = each.split(' ') as [NonNullable<MediaEntry['origin']> | 'archive', string];
    const [eventId, createdAt] = entry.split('@') as [string, string?];
    const sender = from === 'archive' ? ({ origin: 'desktop', role: from } as const) : { origin: from };
    return { eventId, ...sender, ...(createdAt && { createdAt: Number(createdAt) }) };
  });
}

function known({ held = '', own = '', moments = '', lost = '', deleted = '', isCoParent = false }): Known {
  const set = (text: string) => new Set(text.split(' '));
  return {
    held: set(held),
    own: set(own),
    moments: set(moments),
    lost: set(lost),
    deleted: set(deleted),
    isCoParent,
  };
}

test('what comes home, and up to when this computer can vouch for the phones’ media', () => {
  const cases: [what: string, list: string, Parameters<typeof known>[0], toFetch: string, mark: number][] = [
    ['an original in place of its preview', 'phone m1@5, phone m1-px@6, phone t-m1@7', {}, 'm1', 0],
    ['its preview counts as home with it', 'phone m1@5, phone m1-px@6', { held: 'm1' }, '', 6],
    ['a preview that is all there is', 'phone m1-px@5, phone m2-ed-px@6', {}, 'm1-px m2-ed-px', 0],
    ['no second picture once the relay let go of the original', 'phone m1-px@6', { held: 'm1' }, '', 6],
    ['an original after its preview', 'phone m1@5, phone m1-px@4', { held: 'm1-px' }, 'm1', 4],
    [
      'only what has an owner here',
      'phone m1@5, phone lc-1@6, phone h-2@7',
      { held: 'm1', own: 'h-2' },
      'h-2',
      5,
    ],
    [
      'an edited health photo too',
      'phone h-2-ed@5, phone lc-1-px@6',
      { own: 'h-2 lc-1' },
      'h-2-ed lc-1-px',
      0,
    ],
    [
      'nothing deleted, which holds nothing up',
      'phone m1@1, phone m1-px@2, phone m1-ed@2, phone m2@3',
      { held: 'm2', deleted: 'm1' },
      '',
      3,
    ],
    ['the mark below what failed', 'phone m1@4, phone m2@9', { held: 'm2' }, 'm1', 3],
    ['no mark beside an object without a time', 'phone m1, phone m2@9', { held: 'm2' }, 'm1', 0],
    [
      'imports of known moments, without their overlays',
      'import m1@1, import m1-px@2, import m1-ov@3, import m1-ov-px@3, import m2@4',
      { moments: 'm1' },
      'm1',
      0,
    ],
    [
      'what was added on the archive computer',
      'archive m1@1, archive m1-px@2, archive t-m1@2, archive m2@4, phone m3@3',
      { held: 'm3', moments: 'm1' },
      'm1',
      3,
    ],
    ['nothing of other computers', 'desktop m1@1, phone m2@2', { held: 'm2', moments: 'm1' }, '', 2],
    [
      'but for what only a lost one had',
      'desktop m1@1, desktop m2@2',
      { moments: 'm1 m2', lost: 'm2' },
      'm2',
      0,
    ],
    [
      'on a co-parent’s computer what he may see',
      'phone m1@1, phone m2-ed@2, phone m3@3, phone h-1@4',
      { moments: 'm2', own: 'h-1', isCoParent: true },
      'm2-ed h-1',
      0,
    ],
    [
      'there no moment without a list of them',
      'phone m1@1, phone lc-1@2',
      { own: 'lc-1', isCoParent: true },
      'lc-1',
      0,
    ],
  ];
  const results = cases.map(([what, list, more]) => {
    const { phone, toFetch } = selectMedia(listing(list), known(more));
    return [what, toFetch.join(' '), _drainWatermark(phone, known(more).held)];
  });
  expect(results).toEqual(cases.map(([what, , , toFetch, mark]) => [what, toFetch, mark]));
});
