// What will be brought in, and the folder where it will land: made before anything comes, and kept to this computer.

import type { ImportSource } from '../../shared/bridge/import-data';
import type { Folder } from '../../shared/document';
import type { Result } from '../../shared/result';
import { html, type Html } from '../core/markup';
import { state } from '../core/state';
import { _sync } from '../core/sync-state';
import { _removeEmptyImportFolder, _setFolderReach, createCustomFolder } from '../folders/actions';
import { folderItemCount, isOnlyHere } from '../folders/rules';
import { keepChange } from '../sharing/change';
import { _folderIsLocalOnly } from '../sharing/folders';
import { keepsArchive } from '../sharing/stays-here';
import {
  _pendingImport,
  isImporting,
  setPendingImport,
  showImportBox,
  type PendingImport,
} from './import-box';
import { noFolderLine } from './import-lines';
import { mayGo } from './send-sheet';
import type { SourceGuide } from './sources';
import { counted, joined } from './words';

export async function _showImportChoice(
  answer: Result<ImportSource> | null | undefined,
  guide: SourceGuide,
): Promise<void> {
  if (!answer?.ok) return refuse(guide, answer?.error || 'Couldn’t read that.');
  if (isImporting()) return;
  const folder = await landingFolder(guide);
  if (!folder) return showImportBox({ guide, stage: 'choosing', said: noFolderLine });
  const { path, kind } = answer;
  setPendingImport({ path, kind, ...folder });
  showImportBox({ guide, stage: 'choosing', ready: readyTo(answer, folder), go: GO[kind] });
}

const GO = { folder: '📥 Bring them in', file: '📥 Bring it in', zip: '📥 Bring my photos in' };

/** Null when the disk took no new one: what would come in without it would go to the family's phones. */
export async function landingFolder({
  folderName,
  icon,
}: Pick<SourceGuide, 'folderName' | 'icon'>): Promise<Pick<
  PendingImport,
  'folderId' | 'folderName' | 'folderCreated'
> | null> {
  const held = folderNamed(folderName);
  // An archive computer never files into what the phones hold.
  const isTaken = keepsArchive() && !!held && !_folderIsLocalOnly(held.id);
  const name = isTaken ? `${folderName} (this computer)` : folderName;
  const there = folderNamed(name)?.id;
  // Empty, it was left by an import that was cut off.
  const isThere = !!there && (!_folderIsLocalOnly(there) || folderItemCount(there) > 0);
  const folder = await createCustomFolder(name, icon).catch(() => null);
  if (!folder) return null;
  const before = _pendingImport;
  if (before?.folderCreated && before.folderId !== folder.id) await _removeEmptyImportFolder(before.folderId);
  if (!isThere) {
    _setFolderReach(folder.id, 'local');
    if (!(await keepChange('config'))) return null;
  }
  const folderCreated = !isThere || (before?.folderId === folder.id && before.folderCreated);
  return { folderId: folder.id, folderName: name, folderCreated };
}

function folderNamed(name: string): Folder | undefined {
  return state.config.folders?.find((folder) => folder.name?.trim().toLowerCase() === name.toLowerCase());
}

function readyTo(
  source: ImportSource,
  { folderId, folderName }: Pick<PendingImport, 'folderId' | 'folderName'>,
) {
  const { kind, name } = source;
  const what = {
    zip: 'everything',
    folder: 'these',
    file: kind === 'file' && source.isVideo ? 'this video' : 'this photo',
  }[kind];
  const reach = _folderIsLocalOnly(folderId)
    ? keepsArchive()
      ? onArchive(folderId)
      : '💻 That folder stays on this computer — nothing is uploaded unless you later choose to share it to phones.'
    : _sync.relay.paired &&
      '📱 Phones see that folder, so what comes in uploads to your family’s private cloud.';
  return html`✅ Found ${kind === 'folder' && contentsOf(source)}<b>${name}</b>. Ready to bring ${what} into
    <b>📁 ${folderName}</b> — dated by when ${kind === 'file' ? 'it was' : 'each photo was'} taken, skipping
    anything already saved.${reach && html` <span class="quiet">${reach}</span>`}`;
}

function onArchive(folderId: string): string {
  const unless = mayGo(folderId) ? ' unless, afterwards, you choose ☁️ Send to your family' : '';
  return isOnlyHere(folderId)
    ? `💻 That folder stays on this computer only — nothing is uploaded and it won’t appear on your phones${unless}.`
    : `💻 What comes in now stays on this computer${unless}.`;
}

/** "3 export parts and 12 photos in " */
function contentsOf({ zipCount, imageCount }: Extract<ImportSource, { kind: 'folder' }>): Html | false {
  const parts = [
    zipCount > 0 && counted(zipCount, 'export part'),
    imageCount > 0 && counted(imageCount, 'photo'),
  ];
  return parts.some(Boolean) && html`${joined(parts, ' and ')} in `;
}

function refuse(guide: SourceGuide, error: string): void {
  showImportBox({ guide, stage: 'choosing', said: () => html`<p class="bad" role="status">${error}</p>` });
}
