// A computer that joins the family gets an empty mailbox. The family's own computer watches the relay's roster for such
// ones, and for those that come back after a long time, and sends them everything that the family shares.

import type { Roster } from '../../../shared/bridge/relay-mailbox';
import { counted } from '../../../shared/counts';
import { asTime } from '../../../shared/ops-reducer/foreign';
import type { Result } from '../../../shared/result';
import { _otherParentName, toast } from '../../core/basics';
import { call } from '../../core/hooks';
import { saveConfig, state } from '../../core/state';
import { _bgWork } from '../../notices/background-work';
import { isAuthor, isBeside, speaks, standsIn } from '../../sharing/author';
import { forBothParents } from '../../sharing/door';
import { lacksShared } from '../../sharing/lacking';
import { noteLeftOut } from '../../sharing/once-shared';
import { otherComputers, owedSince, relayTime } from '../../sharing/other-computers';
import { keepsArchive } from '../../sharing/stays-here';
import { showUnnamed } from '../media/unnamed';
import { sayStatus } from '../status';
import { copyFor, endOwnWait, isBereft, phonesLostUntil, supplied, tellReturned } from './tell-returned';

const CHECK_EVERY = 300_000;

let _seedingCoParent = false;
let _seedCheckAt = 0;
/** The other computers at the last check, and what each was owed. */
let _seedCheckOf = '';
let isChecking = false;

/** The automatic check: it looks at most every five minutes, and at once when another computer has joined or asks. */
export async function seedSometimes(roster: Roster): Promise<void> {
  const others = otherComputers(roster)
    .map(([id, device]) => `${id} ${owedSince(device)}`)
    .join();
  const isKnown = others === _seedCheckOf && Math.abs(Date.now() - _seedCheckAt) <= CHECK_EVERY;
  // On a slow line years of photos take longer than that, and mustn't go up beside themselves.
  if (isKnown || isChecking || keepsArchive()) return;
  [_seedCheckAt, _seedCheckOf, isChecking] = [Date.now(), others, true];
  try {
    if (isAuthor() || isBeside(roster) || standsIn(roster)) await maybeSeedCoParents(false, roster);
    await (isAuthor() ? endOwnWait(roster) : tellReturned(roster));
    const lostUntil = phonesLostUntil(roster);
    if (lostUntil) await showUnnamed(lostUntil);
  } finally {
    isChecking = false;
  }
}

/** Answers whether a full copy went out. `force`: to every other computer, whatever it has. */
export async function maybeSeedCoParents(force: boolean, known?: Roster): Promise<boolean> {
  if (_seedingCoParent) return false;
  _seedingCoParent = true;
  try {
    return await seed(force, known ? { ...known, ok: true } : await kinhaven.relay.devices());
  } catch (error) {
    console.error('Sending the full family copy:', error);
    return false;
  } finally {
    _seedingCoParent = false;
    _bgWork.seeding = false;
    call('updateBgWorkBanner');
  }
}

/** The button of the co-parent card in the settings. */
export async function cpResendFullCopy(button: HTMLButtonElement): Promise<void> {
  button.disabled = true;
  button.textContent = 'Sending…';
  try {
    await maybeSeedCoParents(true);
  } finally {
    button.textContent = 'Send full copy';
    button.disabled = false;
  }
}

async function seed(force: boolean, answer: Result<Roster>): Promise<boolean> {
  if (!answer.ok && force) toast(`The full copy wasn’t sent: ${answer.error}`);
  if (!answer.ok || !answer.self) return false;
  const needy = needyDevices(answer, force);
  if (!needy.length) {
    if (force) toast('No other computer has joined this family yet');
    return false;
  }
  if ((await kinhaven.storage.damaged()).length || lacksShared()) {
    // Whoever got it would count as supplied.
    if (force)
      toast('Some of your family’s records are missing on this computer, so a full copy can’t be sent now');
    return false;
  }
  const name = _otherParentName();
  Object.assign(_bgWork, { seeding: true, sendTo: name === 'Your co-parent' ? 'their computer' : name });
  call('updateBgWorkBanner');
  toast(
    needy.some(({ owed }) => owed)
      ? '👨‍👩‍👧 A family computer is back after time away — sending it a fresh full family copy (photos too; this can take a few minutes, leave the app open)…'
      : '👨‍👩‍👧 New family computer detected — sending it your full family copy (photos too; this can take a few minutes, leave the app open)…',
  );
  sayStatus('Sending full family copy…');

  const sent = await kinhaven.relay.pushFull(forBothParents(await copyFor(answer)));
  if (!sent.ok) {
    toast(`Full family copy didn't finish (${sent.error || 'connection'}) — retrying on the next sync`);
    return false;
  }
  noteLeftOut();
  const seeded = (state.config.coParentSeeded ??= {});
  for (const { id, owed } of needy) seeded[id] = Math.max(relayTime(answer), owed);
  await saveConfig();
  for (const { id, owed } of needy) if (owed) void supplied(id);
  toast(
    `✓ Full family copy sent (${counted(sent.count, 'item')}) — it appears on the other computer on its next sync`,
  );
  sayStatus('Synced ✓ (relay) · full copy sent');
  return true;
}

/** Those that joined after this computer or were away for too long, and haven't had a copy since. */
function needyDevices(answer: Roster, force: boolean): { id: string; owed: number }[] {
  const seeded = state.config.coParentSeeded ?? {};
  const joinedAt = asTime(answer.roster[answer.self]?.joinedAt);
  return otherComputers(answer)
    .map(([id, device]) => ({ id, device, owed: owedSince(device) }))
    .filter(({ id, device, owed }) => {
      const seededAt = Object.hasOwn(seeded, id) ? seeded[id]! : 0;
      const isNew = !seededAt && asTime(device.joinedAt) > joinedAt;
      if (force || !(isBeside(answer) || standsIn(answer))) return force || isNew || owed > seededAt;
      // The one that fills all others has lost records itself.
      const hasAsked = !!device.seedDue && !device.rejoinedAt && owed > seededAt && speaks(id, answer);
      return hasAsked || (isNew && standsIn(answer) && isBereft(id, answer));
    });
}
