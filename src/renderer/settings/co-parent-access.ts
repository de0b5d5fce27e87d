// Taking the second parent's access away, and the one step that surely locks every other device out: a new access code.

import { toast } from '../core/basics';
import { ask, tell as tellAll } from '../core/forms/dialogs';
import { call } from '../core/hooks';
import { isSecondPress } from '../core/forms/second-press';
import { saveConfig, state } from '../core/state';
import { refresh } from '../core/views';
import { NOT_SAVED } from '../sharing/change';
import { reason, say } from './message';

const REMOVE = 'Remove access…';
const WARNING =
  'This ends all future sync to their computer and phone. What they already have stays theirs. Your own devices are unaffected — no re-scan needed. Click again to confirm.';
const HOLDS_CODE = `One more step to actually lock them out.

Their computer joined before per-person access codes existed, so it holds a copy of your family’s access code — removing their seat alone does NOT stop it syncing.

Change the access code now?

• Their devices lose access within about 5 minutes
• Everything on this computer keeps working
• Your own phone needs one QR re-scan (takes a minute)

What they have already downloaded stays on their machine — nothing can reach back and remove it.`;
const CHANGE_CODE = `Change the access code?

This is the certain lockout: every device except this computer loses access within about 5 minutes — a removed co-parent's machines, a lost laptop, and your OWN phone.

• This computer keeps working
• Your phone reconnects with one QR re-scan (takes a minute)
• A co-parent would need a fresh invite to reconnect

It changes who can REACH your archive from now on. It does not re-scramble what is already there, so anything they downloaded stays readable on their machine.`;

const CODE_UNKNOWN = `Your family’s relay didn’t answer in time.

It isn’t known yet whether the access code has changed. Kinhaven goes on asking, and says so here once it is known. Until then your other devices may have lost access. Everything on this computer is untouched.`;
const CODE_LOST = `The access code has changed, but the new one was lost on its way to this computer.

No device of yours has a code that works now, so nothing syncs. Everything on this computer is untouched: the next screen leads to a new account with all that is here.`;

export async function armRevokeCoParent(button: HTMLButtonElement): Promise<void> {
  const isSure = isSecondPress(button, {
    label: '⚠️ Yes — lock their devices out',
    onArm: () => tell(WARNING),
    onDisarm: () => tell(''),
  });
  if (isSure) await revokeCoParent(button);
}

export async function revokeCoParent(button: HTMLButtonElement): Promise<void> {
  button.disabled = true;
  button.textContent = 'Removing…';
  try {
    await revoke();
  } catch (error) {
    tell(`Something went wrong: ${(error as Error).message}`, 'bad');
  } finally {
    button.disabled = false;
    button.textContent = REMOVE;
  }
}

export async function changeFamilyKey(button?: HTMLButtonElement): Promise<void> {
  if (!(await ask(CHANGE_CODE, 'Change access code'))) return;
  if (button) {
    button.disabled = true;
    button.textContent = 'Changing…';
  }
  try {
    const answer = await kinhaven.relay.rotateToken();
    if (answer.ok) await codeChanged('✓ Access code changed — old devices lose access within a few minutes');
    else if ('isLost' in answer) await tellCodeLost();
    else if ('isUnknown' in answer) await tellAll(CODE_UNKNOWN);
    else toast(`Key change failed: ${reason(answer.error, 'no connection')} — nothing changed, try again`);
  } catch (error) {
    toast(`Key change failed: ${(error as Error).message}`);
  } finally {
    if (button) {
      button.disabled = false;
      button.textContent = 'Change access code…';
    }
  }
}

async function revoke(): Promise<void> {
  const { config } = state;
  const seat = await kinhaven.relay.coparentStatus();
  // The relay forgets with the place that its holder has the family's own code: this computer must know before.
  if (!seat.ok && seat.error)
    return tell(`Couldn't remove access: ${reason(seat.error, '')}. Nothing changed — try again.`, 'bad');
  if (seat.ok && seat.joined && !seat.hasSecret && !config.cpKeyExposed) {
    config.cpKeyExposed = true;
    if (!(await saveConfig())) {
      delete config.cpKeyExposed;
      return tell(`Couldn't remove access: ${NOT_SAVED}`, 'bad');
    }
  }
  const answer = await kinhaven.relay.coparentRevoke();
  if ('isLost' in answer) return tellCodeLost();
  if ('isUnknown' in answer)
    return tell(
      `The relay’s answer was lost, so it isn’t known whether their access was removed. Try again once you are online: asking twice does no harm. Everything on this computer is untouched.`,
      'warn',
    );
  if (!answer.ok)
    return tell(
      `Couldn't remove access: ${reason(answer.error, 'no connection')}. Nothing changed — try again.`,
      'bad',
    );
  (config.onboard ??= {})['coparent'] = '';
  if (answer.rotated) config.cpKeyExposed = false;
  else if (answer.hadCpSecret === false && answer.seatWasTaken) config.cpKeyExposed = true;
  const isKept = await saveConfig();
  if (config.cpKeyExposed) {
    if (!isKept) toast(NOT_SAVED);
    return lockOut();
  }
  toast('✓ Access removed — their devices can no longer sync');
  refresh('settings');
  if (answer.rotated) pairPhoneAgain();
}

async function lockOut(): Promise<void> {
  if (!(await ask(HOLDS_CODE, 'Change access code')))
    return tell(
      'Heads up: their machine can still sync until you change the access code (run Remove access again when ready). New photos you add here stay private to you either way once they claim a fresh invite.',
      'warn',
    );
  const answer = await kinhaven.relay.rotateToken();
  if (answer.ok) return codeChanged('✓ Access code changed — their devices lose access within a few minutes');
  if ('isLost' in answer) return tellCodeLost();
  if ('isUnknown' in answer) return tellAll(CODE_UNKNOWN);
  tell(
    `Key change failed: ${reason(answer.error, 'no connection')}. Their machine can STILL sync — try Remove access again.`,
    'bad',
  );
}

async function tellCodeLost(): Promise<void> {
  await tellAll(CODE_LOST);
  await call('maybeShowDisconnected');
}

/** For a code that was asked for earlier and comes only now. */
export function watchNewCode(): void {
  const changed = '✓ The new access code has arrived — old devices lose access within a few minutes';
  kinhaven.relay.onNewCode(() => void codeChanged(changed));
}

async function codeChanged(message: string): Promise<void> {
  state.config.cpKeyExposed = false;
  await saveConfig();
  toast(message);
  refresh('settings');
  pairPhoneAgain();
}

/** This parent's own phone holds the old code too. */
function pairPhoneAgain(): void {
  setTimeout(() => {
    void call('openPhone');
    toast('📱 One more step: re-scan this code on YOUR phone');
  }, 600);
}

function tell(words: string, tone?: 'bad' | 'warn'): void {
  say('cpRevokeMsg', words, tone);
}
