import { readdirSync, readFileSync } from 'node:fs';
import { join, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import type { Moment } from '../shared/document';
import { archiveComputer, FOLDER } from './import-cloud/test-import';
import { arrived, phone, relay } from './relay/test-relay';
import { writeRecord } from './relay/test-computer';

/** Whatever seals something of the family for the relay, and who asks whether it may go. */
const SENDERS = {
  'import-cloud/send-moments.ts': 'itself, as below',
  'import-cloud/upload-item.ts': 'itself, as below',
  'relay/media/outbox-flush.ts': 'itself, as below',
  // Straight out of an export: nothing of it was ever here, and a parent pressed Send.
  'memories/upload/put-tier.ts': 'a parent',
  'memories/upload/send-moments.ts': 'a parent',
  'relay/media/publish.ts': 'the page’s door',
  'relay/push.ts': 'the page’s door',
  'relay/snapshot.ts': 'the page’s door',
  'relay/media/upload.ts': 'whoever hands it on',
  'relay/media/chunk-format.ts': 'whoever hands it on',
  'relay/push-sealed.ts': 'whoever hands it on',
  'runs/post-moments.ts': 'whoever hands it on',
};

const SENDS =
  /\b(sealed|sealedText|sealedPieces|_mediaChunkBody|_postEnvelope|postOps|_putObject|putThumb)\(/;

/** Whatever asks something of the web by itself or opens an address, and what goes there. */
const CALLERS = {
  'host/relay/request.ts': 'what the senders above have sealed, and what a parent sends',
  'host/system/outside.ts': 'an address; by `api.call` what has passed the page’s door',
  'host/updater/client.ts': 'an address',
  'host/updater/download.ts': 'an address',
  'host/speech/model.ts': 'an address',
  'host/phone-page/tunnel-tool.ts': 'an address',
  'host/phone-page/page.ts': 'what the family’s phone sends to this computer',
  'host/memories/window/part-request.ts': 'an address',
  'renderer/inbox/relay-mailbox.ts': 'which e-mails of the family’s mailbox are done with',
  'renderer/inbox/mail/share-pages.ts': 'an address',
  'renderer/help/support.ts': 'a letter without anything of the family',
  'renderer/people/messages.ts': 'the page’s door',
  'renderer/recipes/index.ts': 'the page’s door',
  'renderer/settings/cards/terms.ts': 'an address',
  // Words of their own, which ask nobody outside.
  'host/core/machine-key.ts': 'nothing',
  'host/memories/upload/reservation-lock.ts': 'nothing',
  'renderer/folders/delete.ts': 'nothing',
};

const CALLS = /\b(fetch|request|openUrl|sendBeacon|XMLHttpRequest|WebSocket)\(/;

function filesWith(words: RegExp, side: 'host' | 'renderer'): string[] {
  const folder = fileURLToPath(new URL(`../${side}`, import.meta.url));
  return readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((name) => {
      const isOurs = name.endsWith('.ts') && !/\.(test|bench)\.ts$|(^|[\\/])(test|fake)-/.test(name);
      return isOurs && words.test(readFileSync(join(folder, name), 'utf8'));
    })
    .map((name) => name.split(sep).join('/'));
}

test('nothing else of the host sends anything of the family', () => {
  expect(filesWith(SENDS, 'host').toSorted()).toEqual(Object.keys(SENDERS).toSorted());
});

test('nothing else reaches the web, on either side of the bridge', () => {
  const found = (['host', 'renderer'] as const).flatMap((side) =>
    filesWith(CALLS, side).map((name) => `${side}/${name}`),
  );
  expect(found.toSorted()).toEqual(Object.keys(CALLERS).toSorted());
});

test('an import goes once a parent has sent it, though its folder stays here, and nothing that is kept back goes', async () => {
  const mac = await archiveComputer(relay, phone);
  mac.openFolder();
  const config = {
    folders: [FOLDER],
    folderVisibility: { [FOLDER.id]: { visibility: 'family' } },
    // The folder that lay here was deleted since.
    folderReach: { [FOLDER.id]: 'local', gone: 'local' },
    deletedFolders: { gone: 1 },
    healthShare: { ava: 'private' },
  };
  writeRecord(mac.dataDir, 'config', config);
  const runId = await mac.add(['fine.jpg', 'private.jpg', 'deleted.jpg', 'moved.jpg']);
  await mac.resume();
  expect(await arrived()).toEqual([]);
  mac.change('private', { type: 'medicine', kidId: 'ava' });
  mac.change('deleted', null);
  mac.change('moved', { folderId: 'gone' });
  await mac.send(runId);
  expect((await arrived()).map(({ id }) => id)).toEqual([`impfolder-${runId}`, 'fine']);

  // What a parent adds there by hand waits for a moment, and something is hidden in it.
  await phone.writeSnapshot({ folders: [{ id: FOLDER.id }, { id: 'gone' }] });
  const added: Partial<Moment>[] = [
    { id: 'by hand' },
    { id: 'here', folderId: FOLDER.id },
    { id: 'lost', folderId: 'gone' },
    { id: 'dose', type: 'medicine', kidId: 'ava' },
  ];
  for (const moment of added) {
    const event = { ...moment, photo: mac.photo(`${moment.id}.jpg`) } as Moment;
    expect(await mac.ask['archive:moment-enqueue']({ event })).toMatchObject({ queued: true });
  }
  await mac.ask['archive:moment-flush']();
  expect((await arrived()).map(({ id }) => id)).toEqual(['by hand']);
  expect(
    (await phone.listMedia()).items.map(({ eventId }) => eventId).filter((id) => !/^t-|-px$/.test(id)),
  ).toEqual(expect.arrayContaining(['fine', 'by hand']));
});
