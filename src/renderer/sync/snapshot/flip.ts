// Hands the family over to its phones: the admin's phone becomes the family's copy and this computer its archive. Taking
// that back works until a phone has acted on it.

import type { Roster } from '../../../shared/bridge/relay-mailbox';
import type { Result } from '../../../shared/result';
import { toast } from '../../core/basics';
import { ask, tell } from '../../core/forms/dialogs';
import { call } from '../../core/hooks';
import { saveConfig, state } from '../../core/state';
import { _sync } from '../../core/sync-state';
import { refresh } from '../../core/views';
import { setSnapDirty } from '../../sharing/ask-for-pass';
import { isAdmins, isAuthor } from '../../sharing/author';
import { lacksAnything } from '../../sharing/lacking';
import { isPhone } from '../../sharing/other-computers';
import { lookAtRecords } from '../../sharing/others-have';
import { noteGiven } from '../given-pictures';
import { buildPhoneSnapshot } from './build';
import { _snapFit } from './fit';
import { buildFlipPayload } from './flip-payload';
import { inTurn } from './push';
import { forPhones } from './withheld';

type Button = HTMLButtonElement | null | undefined;

/** The first build of the phone app that can take over. */
const READY_BUILD = 318;

export async function runFlip(button?: Button): Promise<void> {
  const { paired } = _sync.relay;
  if (!isAdmins() || (paired && !isAuthor())) return toast('Only the family’s own computer can do this');
  if (!paired) return toast('Connect this computer to the relay first');
  await withButton(button, 'Checking…', 'Hand the family to the phones…', async () => {
    if (!(await isWanted())) return;
    label(button, 'Handing over…');
    // A snapshot on its way must not land over the last one.
    const answer = await inTurn(handOver).catch(failed);
    if ('refusal' in answer) return tell(answer.refusal);
    if (!answer.ok)
      return tell(paragraphs('The flip didn’t complete — nothing changed.', answer.error || 'unknown error'));
    await setArchive(true);
    await tell(
      paragraphs(
        'Done — the handover is published. ✓',
        'Now open Kinhaven on BOTH phones (yours first). Each phone picks the change up within seconds of opening; yours becomes the family’s copy and says so in Settings.',
        'This computer is the family archive from here on.',
      ),
    );
    refresh('settings');
  });
}

export async function runFlipUndo(button?: Button): Promise<void> {
  const question = paragraphs(
    'Undo the handover?',
    'This only works while no phone has taken over yet. If a phone has already adopted the family, the undo is refused and nothing changes.',
  );
  if (!(await ask(question, 'Undo the handover'))) return;
  await withButton(button, 'Undoing…', 'Undo the handover', async () => {
    const answer = await kinhaven.relay.flipUndo().catch(failed);
    if (!answer.ok) return tell(answer.error || 'Couldn’t undo.');
    Object.assign(_sync.relay, { archiveOnly: false, flippedAt: null });
    await setArchive(false);
    // The next snapshot, without the stamp, takes the place of the last one.
    setSnapDirty(true);
    void call('syncNow', false);
    toast('Handover undone — this computer runs the family again ✓');
    refresh('settings');
  });
}

async function isWanted(): Promise<boolean> {
  const { ready, lines } = phonesOf(await kinhaven.relay.devices().catch(failed));
  const warning = paragraphs(
    '⚠️ A phone on this account is missing or not on the flip-ready build (v318+). The flip will WAIT silently until the phones update.',
    'Continue anyway?',
  );
  if (!ready && !(await ask(warning, 'Continue'))) return false;
  return !!(await ask(
    paragraphs(
      'Hand the family to the phones?',
      'Your phone becomes the family’s copy — photos and changes go phone-to-phone in seconds, with no computer in the middle. This computer becomes the family archive: it keeps bringing every photo home, but stops running the account.',
      `Phones on this account:\n${lines}`,
      'After your phone takes over, this cannot be undone from this computer.',
    ),
    'Hand over',
  ));
}

function phonesOf(roster: Result<Roster>): { ready: boolean; lines: string } {
  if (!roster.ok) return { ready: false, lines: 'Couldn’t read the device list — check the connection.' };
  const phones = Object.entries(roster.devices)
    .filter(([id]) => isPhone(id))
    .map(([id, { v }]) => {
      const build = typeof v === 'string' ? v : '';
      return { id, build, ready: Number(/v(\d+)/.exec(build)?.[1] ?? 0) >= READY_BUILD };
    });
  if (!phones.length) return { ready: false, lines: 'No phone has checked in on this account.' };
  const lines = phones.map(
    ({ id, build, ready }) =>
      `· ${id} — ${build || 'unknown build'}${ready ? ' ✓' : ` ⚠️ needs v${READY_BUILD}+`}`,
  );
  return { ready: phones.every(({ ready }) => ready), lines: lines.join('\n') };
}

async function handOver(): Promise<Result | { refusal: string }> {
  // The phones would take what this computer can't read for deleted.
  if ((await kinhaven.storage.damaged()).length || lacksAnything())
    return { ok: false, error: 'Some of your family’s records are missing on this computer.' };
  const flipAt = Date.now();
  const payload = await forPhones(() => buildFlipPayload(flipAt));
  if (payload?.error !== undefined) return { refusal: payload.error };
  const snapshot = await forPhones(async () => _snapFit({ ...(await buildPhoneSnapshot()), flip: flipAt }));
  if (!payload || !snapshot) return handOver();
  // Before a phone can send any of it back.
  if (noteGiven(snapshot, payload)) await saveConfig();
  // Should this fail half way, the phones already read a snapshot that says so, and need another.
  setSnapDirty(true);
  const answer = await kinhaven.relay.flip(payload, snapshot, flipAt);
  // Whatever waits for its turn must know at once that this computer writes no more.
  if (answer.ok) Object.assign(_sync.relay, { archiveOnly: true, flippedAt: flipAt });
  if (answer.ok) lookAtRecords(true);
  if (answer.ok) state.config._toldPhonesAt = snapshot.updatedAt;
  return answer;
}

/** For the page only; what may leave this computer is decided by the host's own mark. */
async function setArchive(isArchive: boolean): Promise<void> {
  state.config.archiveMachine = isArchive;
  await saveConfig();
}

async function withButton(
  button: Button,
  busy: string,
  idle: string,
  act: () => Promise<void>,
): Promise<void> {
  if (button) button.disabled = true;
  label(button, busy);
  try {
    await act();
  } finally {
    if (button) button.disabled = false;
    label(button, idle);
  }
}

function label(button: Button, text: string): void {
  if (button) button.textContent = text;
}

function failed(error: Error): { ok: false; error: string } {
  return { ok: false, error: error.message };
}

function paragraphs(...texts: string[]): string {
  return texts.join('\n\n');
}
