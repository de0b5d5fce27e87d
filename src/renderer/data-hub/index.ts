// What the data hub brings to the page.

import { actions, withId } from '../core/actions';
import { attempt } from '../core/basics';
import { askAtClose } from '../core/forms/closing';
import { provide } from '../core/hooks';
import { view } from '../core/views';
import { revealArchiveFolder } from './archive-folder';
import { isBackingUp, revealBackup, runBackup } from './backup-card';
import { _scanImportsFor, pickImportSource, useFoundImport } from './find';
import './hooks';
import { isImporting } from './import-box';
import { bringInNextPart, putImportAway, rereadImportCaptions, runPendingImport } from './import-run';
import { armRestore, doRestore, findAside, restoreDoor, takeBack } from './restore';
import { _icSentInto, icPause, icSend, loadImportRuns } from './send-sheet';
import { backToDataHub, openBackupSection, openImportSource, renderDataHub } from './view';

export function dataHub(): void {
  view('data', renderDataHub);
  provide({ openImportSource, restoreDoor, rereadImportCaptions, _icSentInto });
  actions({
    openImportSource: withId(openImportSource),
    backToDataHub,
    openBackupSection,
    revealArchiveFolder,
  });
  actions({
    _scanImportsFor: withId(_scanImportsFor),
    useFoundImport: ({ dataset }) => useFoundImport(Number(dataset['at']), dataset['source'] ?? ''),
    pickImportSource: withId(pickImportSource),
    runPendingImport,
    bringInNextPart,
    putImportAway,
  });
  actions({
    runBackup: ({ dataset }) => runBackup(Number(dataset['at'])),
    revealBackup: ({ dataset }) => revealBackup(dataset['dir'] ?? ''),
    armRestore,
    takeBack,
    restoreHere: () => doRestore(),
    restoreAnyway: () => doRestore({ acceptIncomplete: true }),
  });
  actions({
    icSend: ({ dataset }) => icSend(dataset['run'] ?? '', false),
    icRetry: ({ dataset }) => icSend(dataset['run'] ?? '', true),
    icPause: ({ dataset }) => icPause(dataset['run'] ?? ''),
  });
  askAtClose(
    () =>
      isImporting() &&
      'Photos are still coming in. If Kinhaven closes now, they won’t show until you bring them in again.',
  );
  askAtClose(
    () =>
      isBackingUp() && 'The backup isn’t finished yet. If Kinhaven closes now, you’ll need to run it again.',
  );
  // A folder tells how much of it the family has, also when nobody has opened the hub yet.
  void loadImportRuns();
  void attempt('What a restore set aside', findAside);
}
