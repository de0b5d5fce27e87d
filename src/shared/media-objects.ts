// The relay's media store as every device sees it: photos, clips and their smaller pictures, each under a key that is made
// from the id of its moment. An item of letters and cards (`lc-…`) and a health record (`h-…`) have theirs in the same way.

/** `<id>` alone is the untouched original: a photo as it was taken, or a clip. */
export const mediaKey = {
  edited: (id: string) => `${id}-ed`,
  /** A JPEG for a phone's screen; of a clip its still. */
  proxy: (id: string) => `${id}-px`,
  tile: (id: string) => `t-${id}`,
  /** What an imported memory has drawn over it. */
  overlay: (id: string) => `${id}-ov`,
};

/** The longest side in pixels and the JPEG quality of the two smaller pictures. */
export const PROXY = { max: 1600, quality: 72 } as const;
export const TILE = { max: 256, quality: 58 } as const;

/** The id of the moment or item that an object belongs to. */
export function mediaBaseId(key: string): string {
  return key.replace(/^t-/, '').replace(/(-(ov|ed))?(-px)?$/, '');
}

/** Of a letters item or a health record, not of an ordinary moment. */
export function isItemKey(key: string): boolean {
  return /^(lc|h)-/.test(key);
}

/** What the file of an edited picture is called, but for its extension: by the beginning of its moment's id, and its time. */
export function editName(momentId: string, at: number): string {
  return `edited-${editOwner(momentId)}-${at}`;
}

export function isEditOf(file: string, momentId: string): boolean {
  return file
    .split(/[/\\]/)
    .at(-1)!
    .startsWith(`edited-${editOwner(momentId)}-`);
}

export function editOwner(momentId: string): string {
  return momentId.slice(0, 8);
}

export type MediaVisibility = 'private' | 'shared';

/** What goes with each write: "1" closes the object to the other parent, "0" opens it. */
export type VisibilityDeclaration = '1' | '0';

/** The relay's word on one object. Everything but the key may be missing on what older devices wrote. */
export interface MediaEntry {
  eventId: string;
  /** "import": an import run sent it. */
  origin?: 'phone' | 'desktop' | 'import';
  /** Milliseconds; each new manifest renews it. */
  createdAt?: number;
  /** Of the device that sent it, such as "admin" or "archive". */
  role?: string;
  vis?: MediaVisibility;
}

/** Written after all chunks of an object, so that whoever finds it finds the object whole. */
export interface MediaManifest {
  /** How many chunks. */
  n: number;
  mime: string;
  /** In bytes; absent for the smaller pictures. */
  size?: number;
  /** Milliseconds. */
  updatedAt: number;
  /** The form of the chunks; absent for the older one. */
  enc?: 'm1';
}

/** Every chunk but the last holds so many bytes. */
export const MEDIA_CHUNK = 8 * 1024 * 1024;
