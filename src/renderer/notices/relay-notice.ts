// What the relay tells every family, or this version of the app, above the views.

import { $ } from '../core/basics';
import { keepRoom } from './room';

const FIRST = 8000;
const AGAIN = 900_000;

const TOO_OLD = {
  text: 'This version of Kinhaven needs updating before it can sync again. Everything already on this computer is safe. Leave the app open for a few minutes — it updates itself — then quit and reopen.',
  level: 'warn',
};

export function watchRelayNotice(): void {
  const refresh = (): void => void _refreshRelayNotice();
  setTimeout(refresh, FIRST);
  setInterval(refresh, AGAIN);
  window.addEventListener('focus', refresh);
}

/** A relay that can't be reached neither raises a notice nor clears one. */
export async function _refreshRelayNotice(): Promise<void> {
  const config = await kinhaven.relay.config().catch(() => undefined);
  const banner = $('relayNotice');
  if (!config?.ok || !banner) return;
  const notice = config.tooOld ? TOO_OLD : config.notice;
  const text = notice?.text ?? '';
  if (banner.textContent && !text) keepRoom();
  if (banner.textContent !== text) banner.textContent = text;
  banner.classList.toggle('alert', !!text && notice?.level === 'warn');
  banner.hidden = !text;
}
