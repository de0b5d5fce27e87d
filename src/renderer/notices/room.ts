// Messages come and go by themselves. The view below them stands still meanwhile, or it would move from under the pointer
// of somebody who is about to press something: what a message leaves stays empty until nobody can be aiming at anything.

import { $ } from '../core/basics';

/** After this long without a move or a key nobody is there. */
const NOBODY = 60_000;
/** The same while the pointer isn't over the view, and so aims at nothing in it. */
const ELSEWHERE = 1000;

/** Whether another message is on its way and will need the room. */
let isAwaited = (): boolean => false;
let leaving: ReturnType<typeof setTimeout> | undefined;

export function watchRoom(): void {
  window.addEventListener('blur', giveRoomBack);
  $('mainview')?.addEventListener('pointerleave', () => leaving && waitUntilAlone());
  for (const sign of ['pointermove', 'keydown'])
    window.addEventListener(sign, () => leaving && waitUntilAlone(), { passive: true });
  // Once it is scrolled out of sight nothing moves: the browser holds on to what is being read.
  $('mainview')?.addEventListener('scroll', ({ currentTarget }) => {
    const room = leaving && banners();
    if (room && (currentTarget as Element).scrollTop > room.offsetHeight) giveRoomBack();
  });
}

/** To call before a message changes or leaves. */
export function keepRoom(): void {
  const room = banners();
  if (!room) return;
  room.style.minHeight = `${room.offsetHeight}px`;
  waitUntilAlone();
}

/** To call when a parent has turned to something else, or closed the message. */
export function giveRoomBack(): void {
  const room = banners();
  if (!room || isAwaited()) return;
  room.style.minHeight = '';
  clearTimeout(leaving);
  leaving = undefined;
}

/** Keeps room for a message that comes while `still` holds, and makes it when there is none. */
export function awaitMessage(still: () => boolean): void {
  isAwaited = still;
  if (leaving) waitUntilAlone();
  const bar = $('nudge');
  if (!still() || !bar?.hidden) return;
  bar.hidden = false;
  keepRoom();
  bar.hidden = true;
}

function waitUntilAlone(): void {
  clearTimeout(leaving);
  leaving = setTimeout(giveRoomBack, $('mainview')?.matches(':hover') ? NOBODY : ELSEWHERE);
}

function banners(): HTMLElement | null | undefined {
  return $('nudge')?.parentElement;
}
