// What follows on a pass over the relay, and what nobody waits for: the media that go up and come home, a look at who else
// belongs to the family, and what the one computer does that speaks for it.

import type { Roster } from '../../shared/bridge/relay-mailbox';
import type { Result } from '../../shared/result';
import { attempt } from '../core/basics';
import { breathe } from '../core/breath';
import { call } from '../core/hooks';
import { _sync } from '../core/sync-state';
import { _archiveFlushSoon } from '../moments/archive-offer';
import { syncPushSoon } from '../sharing/ask-for-pass';
import { becomesAuthor, isAdmins, isAuthor } from '../sharing/author';
import { hasPhonesNews } from '../sharing/lacking';
import { keepsArchive } from '../sharing/stays-here';
import type { Arrivals } from './arrivals';
import { askForCopy, isNewsUnsaved } from './returned/phones-news';
import { updatePhoneSeen } from './sheet/roster-lines';
import { seedSometimes } from './returned/seeding';
import { _snapPushFailed, leaveToOthers } from './snapshot/push';
import {
  backupLostUntil,
  isHelped,
  phonesLostUntil,
  privateLostUntil,
  unsentLostUntil,
} from './returned/tell-returned';

export async function publish({ edited }: Arrivals): Promise<void> {
  const { coParent } = _sync.relay;
  begin('The family’s devices', lookAround);
  await refreshEdited(edited, !coParent);
  if (!coParent || keepsArchive()) begin('Recent media', () => call('publishRecentMedia'));
  if (keepsArchive()) {
    _archiveFlushSoon(0);
    begin('Resuming an import', () => kinhaven.importCloud.resume());
    begin('Resuming the memories', async () => {
      await kinhaven.snapRun.resume();
      call('_snapHubRefresh');
    });
  }
  if (isAdmins()) {
    begin('Previews', () => call('backfillArchiveProxies'));
    begin('Originals', () => call('backfillArchiveOriginals'));
  }
  begin('The phones’ media', () => call('drainPhoneMedia'));
}

/** Another device edited these pictures: the relay's copy of the edit is an old one. */
async function refreshEdited(moments: ReadonlySet<string>, mayPublish: boolean): Promise<void> {
  if (!moments.size) return;
  for (const id of moments) await kinhaven.relay.mediaRefresh(`${id}-ed`).catch(() => undefined);
  if (mayPublish)
    begin('Edited pictures', () => call('publishRequestedThumbs', [...moments], { refresh: true }));
}

async function lookAround(): Promise<void> {
  const roster = await kinhaven.relay.devices();
  try {
    const isSpeaking = await becomesAuthor(roster).finally(() => tellOfDevices(roster));
    if (!isSpeaking) leaveToOthers();
    if (!isNewsUnsaved) await askForCopy(roster);
    // The next pass takes in what the phones have, and only then are they told anew. While the disk refuses that, no pass is asked
    // for: they would follow each other without end.
    if (hasPhonesNews()) syncPushSoon();
    else if (isSpeaking && !isNewsUnsaved) begin('The phones’ snapshot', () => call('snapshotStep'));
  } catch (error) {
    // Nothing is written over what this computer hasn't read.
    return _snapPushFailed((error as Error).message);
  }
  if (roster.ok) await seedSometimes(roster);
}

/** To call once it is known whether this computer speaks for the family: what it may lack depends on that. */
async function tellOfDevices(roster: Result<Roster>): Promise<void> {
  if (!roster.ok) return;
  _sync.sharedLostUntil = phonesLostUntil(roster);
  const lostUntil = _sync.sharedLostUntil || privateLostUntil(roster) || unsentLostUntil(roster);
  _sync.lostUntil = lostUntil || backupLostUntil(roster);
  _sync.isLostSinceBackup = !lostUntil;
  const isOwed = !!roster.roster[roster.self]?.seedDue || _sync.lostUntil > 0;
  _sync.mayLack = isOwed || (!isAuthor() && !isHelped(roster));
  call('tellOfLost');
  await updatePhoneSeen(roster);
}

function begin(what: string, run: () => unknown): void {
  // All of them look through the whole family.
  void attempt(what, async () => {
    await breathe();
    return run();
  });
}
