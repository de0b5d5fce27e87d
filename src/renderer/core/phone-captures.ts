// Moments that a phone sends straight to this computer.

import { kidById, toast } from './basics';
import { call, isProvided } from './hooks';
import { state } from './state';
import { refresh } from './views';

/** A capture as the host hands it on; its photo already lies in the archive. */
interface Capture {
  kidId?: string | null;
  type?: string;
  text?: string;
  photo?: string | null;
}

interface Captures {
  onCapture(callback: (capture: Capture) => void): void;
}

let _mobileWired = false;

export function wireMobileCapture(): void {
  const mobile = kinhaven.mobile as Partial<Captures>;
  if (_mobileWired || !mobile.onCapture || !isProvided('addEvent')) return;
  _mobileWired = true;
  mobile.onCapture((capture) => void keep(capture));
}

async function keep(capture: Capture): Promise<void> {
  const kidId = capture.kidId || (state.family[0]?.id ?? null);
  const type = capture.type || 'moment';
  await call('addEvent', { kidId, type, text: capture.text || '', photo: capture.photo ?? null });
  const child = kidById(kidId)?.name;
  const what = type === 'drawing' ? 'drawing' : 'moment';
  toast(`📱 ${child ? `${child}'s` : 'New'} ${what} arrived from your phone ✓`);
  if (type === 'drawing') refresh('gallery');
}
