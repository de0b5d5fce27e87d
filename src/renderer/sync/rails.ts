// What follows on a pass over the relay, and what nobody waits for: the phones' snapshot, the media that go up and come
// home, and a look at who else belongs to the family.

import { attempt } from '../core/basics';
import { call } from '../core/hooks';
import { _sync } from '../core/sync-state';
import { _archiveFlushSoon } from '../moments/archive-offer';
import type { Arrivals } from './arrivals';
import { updatePhoneSeen } from './roster-lines';
import { seedSometimes } from './seeding';

interface Resumable {
  resume(): Promise<unknown>;
}

export async function publish({ edited }: Arrivals): Promise<void> {
  const { coParent, archiveOnly } = _sync.relay;
  const isAuthor = !coParent && !archiveOnly;
  // While a record can't be read, this computer knows less than the family has: what it lacks must neither vanish from
  // the phones nor from the relay.
  const isWhole = !(await kinhaven.storage.damaged()).length;
  if (isWhole) begin('The phones’ snapshot', () => call('snapshotStep'));
  await refreshEdited(edited, !coParent);
  if (isWhole && (!coParent || archiveOnly)) begin('Recent media', () => call('publishRecentMedia'));
  if (archiveOnly) {
    _archiveFlushSoon(0);
    begin('Resuming an import', () => kinhaven.importCloud.resume());
    begin('Resuming the memories', async () => {
      const { resume } = kinhaven.snapRun as Partial<Resumable>;
      if (!resume) return;
      await resume();
      call('_snapHubRefresh');
    });
  }
  if (isAuthor) {
    begin('Previews', () => call('backfillArchiveProxies'));
    begin('Originals', () => call('backfillArchiveOriginals'));
  }
  begin('The phones’ media', () => call('drainPhoneMedia'));
  begin('The family’s devices', () => lookAround(isAuthor));
}

/** Another device edited these pictures: the relay's copy of the edit is an old one. */
async function refreshEdited(moments: ReadonlySet<string>, mayPublish: boolean): Promise<void> {
  if (!moments.size) return;
  for (const id of moments) await kinhaven.relay.mediaRefresh(`${id}-ed`).catch(() => undefined);
  if (mayPublish)
    begin('Edited pictures', () => call('publishRequestedThumbs', [...moments], { refresh: true }));
}

async function lookAround(isAuthor: boolean): Promise<void> {
  const roster = await kinhaven.relay.devices();
  if (!roster.ok) return;
  await updatePhoneSeen(roster);
  if (isAuthor) await seedSometimes(roster);
}

function begin(what: string, run: () => unknown): void {
  void attempt(what, run);
}
