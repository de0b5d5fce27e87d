// What other features may ask of the folders by name, and what the folders ask of them.

import type { Folder } from '../../shared/document';

declare module '../core/hooks' {
  interface Hooks {
    addFolderTab(folder: Folder): void;
    /** Takes a deleted folder, whoever deleted it, off the screen. */
    folderRemoved(folderId: string): void;
    renderFolderStrip(): void;
    openFolderManager(): void;
    /** Opens a folder where one of its moments stands; false when no folder holds it. */
    showInFolder(momentId: string): boolean;
    openSaveToFolder(momentId: string): void;
    /** A folder's photos and videos may leave this computer now, or no longer: what is published is decided anew. */
    mediaReachChanged(): void;
    /** How many things of a folder went to the family's cloud by an import. */
    _icSentInto(folderId: string): number;
  }
}
