// Senders whom the relay turned away because the family doesn't know them yet. It may be Grandma's new address.

import { toast } from '../core/basics';
import { saveConfig, state } from '../core/state';
import { asId, asText, asTime, isRecord, listIn, type Fields } from '../../shared/ops-reducer/foreign';
import { wellFormedList } from '../../shared/well-formed';
import { keepsArchive } from '../sharing/stays-here';
import { askMailbox, mailboxAccess } from './relay-mailbox';

export interface BlockedSender {
  id: string;
  /** May be blank, as may the subject. */
  name: string;
  from: string;
  /** Of the last e-mail that was turned away. */
  subject: string;
  /** How many were. */
  n: number;
  last: number;
}

export let _inboxBlockedDesk: readonly BlockedSender[] = [];
/** The relay notes no further senders. */
export let _inboxBlockedFullDesk = false;

/** Answers whether there is news. A relay that can't be asked changes nothing. */
export async function readBlocked(): Promise<boolean> {
  try {
    const access = await mailboxAccess();
    const answer = access && (await askMailbox(access, ['blocked']));
    const told = answer?.ok ? ((await answer.json()) as unknown) : null;
    if (!isRecord(told) || !Array.isArray(told.blocked)) return false;
    _inboxBlockedDesk = wellFormedList(told.blocked as Fields[]).map(readSender);
    _inboxBlockedFullDesk = told.full === true;
    return true;
  } catch {
    return false;
  }
}

export async function decideOn(id: string, action: 'allow' | 'ignore'): Promise<void> {
  const access = await mailboxAccess().catch(() => null);
  if (!access) return toast('Not connected');
  const sender = _inboxBlockedDesk.find((each) => each.id === id);
  try {
    const answer = await askMailbox(access, ['blocked'], { method: 'POST', json: { id, action } });
    if (!answer.ok) throw new Error(`The relay answered ${answer.status}`);
    const told = (await answer.json()) as unknown;
    if (isRecord(told) && Array.isArray(told.allow)) {
      state.config.emailAllowlist = listIn(told, 'allow').map(asText).filter(Boolean);
      void saveConfig();
    }
  } catch {
    // The other parent may have answered meanwhile.
    await readBlocked();
    if (_inboxBlockedDesk.some((each) => each.id === id)) toast(notSaved());
    return;
  }
  _inboxBlockedDesk = _inboxBlockedDesk.filter((each) => each.id !== id);
  const who = sender?.name || sender?.from || 'They';
  toast(action === 'allow' ? `✓ ${who} can email your inbox now` : 'Won’t ask about them again');
}

/** When the relay doesn't take a change of whom the family trusts. From an archive it takes none. */
export function notSaved(): string {
  return keepsArchive()
    ? 'This computer is your family’s archive — choose on your phone who can email you.'
    : 'Could not save — try again';
}

/** Whom the family trusts now, nobody need ask about. */
export function forgetTrusted(allow: readonly string[]): void {
  _inboxBlockedDesk = _inboxBlockedDesk.filter(({ from }) => !allow.includes(from.toLowerCase()));
}

function readSender({ id, name, from, subject, n, last }: Fields): BlockedSender {
  return {
    id: asId(id),
    name: asText(name).trim(),
    from: asText(from),
    subject: asText(subject).trim(),
    n: asTime(n),
    last: asTime(last),
  };
}
