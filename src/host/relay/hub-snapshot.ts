// What the phone that holds the family's authority publishes, for the computers whose mailbox doesn't get all of it: those that
// joined by invite, the family's archive, and one that came out of a backup.

import type { HubAnswer, relayMailbox } from '../../shared/bridge/relay-mailbox';
import type { Handlers } from '../../shared/bridge/table';
import type { Binding, Link } from './binding';
import { envelopeIn, familyKey, linked, unsealed } from './push-sealed';
import { readSnapshot } from './snapshot';

export function hubChannels(
  binding: Binding,
): Pick<Handlers<typeof relayMailbox>, 'relay:hub-snapshot' | 'relay:hub-snapshot-seen'> {
  async function read(link: Link, force: boolean): Promise<HubAnswer> {
    const key = familyKey(link);
    const { joinedViaInvite, hubSnapTag, replaces } = binding._syncMeta();
    if (!joinedViaInvite && !binding._isArchiveOnly() && !replaces)
      throw new Error('not an invite-joined machine');
    const known = force || !hubSnapTag ? undefined : { 'if-none-match': hubSnapTag };
    const answer = await readSnapshot(binding, link, known);
    if (answer.status === 304) return { ok: true, changed: false };
    if (answer.status === 404) return { ok: true, changed: false, none: true };
    if (!answer.ok) throw new Error(`snapshot ${answer.status}`);
    let snap: Record<string, unknown>;
    try {
      snap = unsealed(envelopeIn(answer.body), key);
    } catch (error) {
      throw new Error(`snapshot unreadable: ${(error as Error).message}`, { cause: error });
    }
    if (snap.cp !== 1) return { ok: true, changed: false, notHub: true };
    const { etag, 'x-updated-at': updatedAt } = answer.headers;
    return { ok: true, changed: true, snap, tag: String(etag || updatedAt || '') };
  }

  return {
    'relay:hub-snapshot': ({ force }) => linked(binding, (link) => read(link, force === true)),
    'relay:hub-snapshot-seen': ({ tag }) => ({
      ok: Boolean(tag) && binding.updateSyncMeta((meta) => void (meta.hubSnapTag = String(tag))),
    }),
  };
}
