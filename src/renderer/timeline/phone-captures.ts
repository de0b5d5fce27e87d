// Moments that a phone sends straight to this computer.

import type { PhoneCapture } from '../../shared/bridge/mobile';
import { kidById, toast } from '../core/basics';
import { state } from '../core/state';
import { refresh } from '../core/views';
import { addEvent, saidOf } from '../moments/store';

/** Those that arrive while the family's records are still being read; null once they are. */
let early: PhoneCapture[] | null = [];

export function hearPhones(): void {
  kinhaven.mobile.onCapture((capture) => void (early ? early.push(capture) : keep(capture)));
}

export function wireMobileCapture(): void {
  const waiting = early ?? [];
  early = null;
  for (const capture of waiting) void keep(capture);
}

async function keep(capture: PhoneCapture): Promise<void> {
  const kidId = capture.kidId || (state.family[0]?.id ?? null);
  const type = capture.type || 'moment';
  const moment = await addEvent({ kidId, type, text: capture.text || '', photo: capture.photo });
  const child = kidById(kidId)?.name;
  const what = type === 'drawing' ? 'drawing' : 'moment';
  toast(saidOf(moment, `📱 ${child ? `${child}'s` : 'New'} ${what} arrived from your phone ✓`));
  if (type === 'drawing') refresh('gallery');
}
