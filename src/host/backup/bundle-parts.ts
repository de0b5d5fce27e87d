// What a backup's folder is called and what lies in it. Backups of many years lie on drives in drawers: these names stay.

export const BUNDLE_PREFIX = 'Kinhaven Backup ';
/** Ends the name of one that stopped part-way. */
export const UNFINISHED = ' (INCOMPLETE)';
/** The data folder as it is, and all that a restore reads. */
export const MIRROR = 'kinhaven-data';
/** The same photos and videos under names that people read. */
export const TREE = 'Photos by date';
export const PAGE = 'Your archive.html';
export const READ_ME = 'READ ME — how to restore.txt';
export const MANIFEST = 'backup-manifest.json';
/** Stands in a backup from its first moment until all of it was found whole. */
export const INCOMPLETE_MARKER = '\u26a0\ufe0f INCOMPLETE — read me first.txt';
