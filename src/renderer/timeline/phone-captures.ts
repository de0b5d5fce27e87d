// Moments that a phone sends straight to this computer.

import type { PhoneCapture } from '../../shared/bridge/mobile';
import { kidById, toast } from '../core/basics';
import { state } from '../core/state';
import { refresh } from '../core/views';
import { addEvent, saidOf } from '../moments/store';

let _mobileWired = false;

export function wireMobileCapture(): void {
  if (_mobileWired) return;
  _mobileWired = true;
  kinhaven.mobile.onCapture((capture) => void keep(capture));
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
