// Joining a family by invite. The relay spends an invite the moment it is accepted, so from then on nothing may undo
// the join: this computer becomes what the invite says, whatever door was taken.

import type { Settling, SharedChild } from '../../shared/bridge/relay-account';
import type { Child, CoParentAccess, Config } from '../../shared/document';
import { asId, asText, isRecord, listIn, type Fields } from '../../shared/ops-reducer/foreign';
import { $, attempt, reasonOf, toast, valueOf } from '../core/basics';
import { enterMain } from '../core/start/boot';
import { tell } from '../core/forms/dialogs';
import { ensureFolders } from '../core/records/ensure-folders';
import { askWhoseItIs, noteAccount, startAnew } from '../core/family/family-account';
import { call } from '../core/hooks';
import { _saveFamilyToStorage, saveConfig, state } from '../core/state';
import { JOIN_COPY, type Door } from './join-copy';
import { _joinDoor, isJoining, setJoining, tellJoinProblem } from './join-screen';
import { surelySave, typedWord } from './messages';
import { startTour } from './tour';

/** Said before anybody knows what kind of invite it is. */
const SWITCH =
  'Switch this computer to the invited family? It stops being the home of its OWN account — a device belongs to one family at a time. An invite from “Connect your computer” on the phone that has your family, or one back into the account that you are in, leaves everything already here in place. Any other sets it aside in your files: while you are with that family it isn’t shown and nobody there gets any of it, and it comes back when you return. A phone paired to this computer would need re-pairing. Kinhaven may close for a moment and open again, so let a backup or an import finish first. Type SWITCH to confirm.';

const RECONNECTED: { readonly [kind in Door]: string } = {
  archive: "Reconnected ✓ — this computer is your family's archive again.",
  // An archive machine never shows a pairing code, so only a co-parent has a phone to move.
  coparent:
    'Reconnected ✓\n\nOne more step if you use the phone app: your phone still holds the OLD connection. Open Settings → 📱 Phone & sync on this computer, press “Use mobile app” and scan the QR code once — that moves your phone onto the new connection.',
};

export async function joinExistingFamily(): Promise<void> {
  if (isJoining()) return;
  const inviteId = _inviteIdIn($<HTMLInputElement>('joinInviteId')?.value ?? '');
  const code = valueOf('joinAccessCode');
  tellJoinProblem('');
  if (!inviteId) return tellJoinProblem('Paste the invite link from your email');
  if (!code) return tellJoinProblem('Enter the access code your co-parent gave you');
  const { setupComplete, isCoParent } = state.config;
  const leavesOwn = setupComplete === true && isCoParent !== true;
  if (leavesOwn && !(await typedWord(SWITCH, 'SWITCH'))) return;

  const door = _joinDoor;
  setJoining(true);
  try {
    let answer = await kinhaven.relay.inviteAccept(inviteId, code, leavesOwn ? 'unless-archive' : undefined);
    if ('needsConfirm' in answer) {
      const makesWay = await askWhoseItIs(answer);
      if (makesWay === null) return;
      answer = await kinhaven.relay.inviteAccept(inviteId, code, makesWay);
    }
    if (!answer.ok) return tellJoinProblem(answer.error || 'The invite wasn’t accepted. Try again.');
    const kind: Door = answer.archiveOnly ? 'archive' : 'coparent';
    if (kind !== door) await tell(otherKind(door, kind));
    if (answer.restarts) await startAnew();
    else await settleIn({ ...answer, by: 'invite' });
  } catch (error) {
    tellJoinProblem(`Error: ${reasonOf(error)}`);
  } finally {
    setJoining(false);
  }
}

/** The invite's id in whatever was pasted: the id alone, or any link that ends with it. */
export function _inviteIdIn(text: string): string | null {
  const digits = /[0-9a-f]{16,}(?![0-9a-f])/i.exec(text.trim())?.[0];
  return digits ? digits.slice(-64).toLowerCase() : null;
}

/** Also at a start, when the app was closed before it had settled in. What another device wrote may not fail it. */
export async function settleIn({ by, account, kids, access, archiveOnly }: Settling): Promise<void> {
  const { config } = state;
  const kind: Door = archiveOnly ? 'archive' : 'coparent';
  const isBack = config.setupComplete === true;
  noteAccount(account);
  Object.assign(config, {
    coParentAccess: isRecord(access) ? (access as CoParentAccess) : null,
    setupComplete: true,
    // Of a pairing code the relay says whose this computer is.
    isCoParent: by === 'invite' && !archiveOnly,
    archiveMachine: archiveOnly,
  } satisfies Config);
  const children = listIn({ kids }, 'kids').filter(isRecord).flatMap(seed);
  const named = new Set(children.map(({ id }) => id));
  // A child that was added while this computer was locked out isn't in the invite.
  state.family = [...children, ...state.family.filter(({ id }) => !named.has(id))];
  addSharedFolders(isRecord(access) ? listIn(access, 'folders').filter(isRecord) : []);
  // All of it is kept before anything is told: a restart must not greet this computer as new, with its invite spent.
  const isKept = await surelySave(async () => {
    const saved = await Promise.all([saveConfig(), _saveFamilyToStorage()]);
    return !saved.includes(false);
  });

  if (isKept) toast("✓ You're in — welcome to the family account");
  call('_setLockUi', false);
  enterMain();
  if (by === 'code') return;
  if (!isBack) startTour(kind);
  else setTimeout(() => void tell(RECONNECTED[kind]), 400);
}

/** A child that is held here already keeps its birth date, notes and photo. */
function seed({ id, name }: Partial<SharedChild>): Child[] {
  return id ? [{ ...state.family.find((child) => child.id === id), id, name }] : [];
}

/** Moments that arrive are filed in these: without them they would point at folders that nobody knows here. */
function addSharedFolders(shared: readonly Fields[]): void {
  const folders = ensureFolders(state.config);
  for (const { name, type, icon, ...rest } of shared) {
    const id = asId(rest.id);
    if (!id || folders.some((folder) => folder.id === id)) continue;
    const folder = {
      id,
      name: asText(name) || 'Folder',
      type: asText(type) || 'custom',
      icon: asText(icon) || '📁',
      created_ts: new Date().toISOString(),
    };
    folders.push(folder);
    void attempt('Folder tab', () => call('addFolderTab', folder));
  }
}

function otherKind(door: Door, kind: Door): string {
  return [
    JOIN_COPY[door].wrong,
    '',
    'You are joined either way, and nothing is lost — an invite can only be used once, so we have kept it rather than sending you back for another.',
    '',
    'What this computer is now:',
    '',
    ...JOIN_COPY[kind].next.map((text) => `• ${text}`),
  ].join('\n');
}
