// Senders whom the relay turned away because the family doesn't know them yet. It may be Grandma's new address.

import { toast } from '../core/basics';
import { saveConfig, state } from '../core/state';
import { asId, asText, asTime, isRecord, listIn, type Fields } from '../../shared/ops-reducer/foreign';
import { wellFormedList } from '../../shared/well-formed';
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

/** Answers whether it is noted. */
export async function decideOn(id: string, action: 'allow' | 'ignore'): Promise<boolean> {
  const access = await mailboxAccess().catch(() => null);
  if (!access) {
    toast('Not connected');
    return false;
  }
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
    toast('Could not save — try again');
    return false;
  }
  _inboxBlockedDesk = _inboxBlockedDesk.filter((each) => each.id !== id);
  const who = sender?.name || sender?.from || 'They';
  toast(action === 'allow' ? `✓ ${who} can email your inbox now` : 'Won’t ask about them again');
  return true;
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
