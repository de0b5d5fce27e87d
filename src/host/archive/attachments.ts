// Documents on their way between the family's mail, its health records and the archive.

import { chmodSync, lstatSync, mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { health } from '../../shared/bridge/health';
import type { photos } from '../../shared/bridge/photos';
import type { Handlers } from '../../shared/bridge/table';
import { _atomicWriteSync } from '../core/atomic-write';
import type { Host } from '../core/host';
import { attempt } from '../core/failures';
import type { Media } from './media';
import { _MIME, DOCUMENT_EXTS, extensionOf, IMAGE_EXTS } from './media-types';
import { isInside, type Places } from './places';
import { quietly } from '../core/quietly';

export type AttachmentChannels = Pick<Handlers<typeof photos>, 'attachment:open-temp' | 'attachment:save'> &
  Handlers<typeof health>;

const HEALTH_FILES = 'pdf jpg jpeg png heic heif gif webp doc docx txt rtf pages'.split(' ');

/** `previews` is a folder of this user's temporary files; what it held from the last run goes. */
export function attachmentChannels(
  { shell, now }: Pick<Host, 'shell' | 'now'>,
  places: Places,
  media: Pick<Media, '_importImage' | 'copyIn'>,
  previews: string,
): AttachmentChannels {
  removeOld(previews);
  let place: string | null = null;

  return {
    async 'attachment:open-temp'({ buffer, name }) {
      if (!buffer?.length) return { ok: false, error: 'Missing buffer' };
      // The end of a long name is kept: it tells the type.
      const file = String(name || 'file')
        .replace(/[^A-Za-z0-9._-]/g, '_')
        .slice(-200);
      if (!isShown(file)) {
        const error = 'Kinhaven opens documents and pictures only. This file is of another kind.';
        return { ok: false, error };
      }
      const written = await attempt(() => {
        place = privateFolder(place ?? previews);
        const path = join(place, `${now()}-${file}`);
        _atomicWriteSync(path, Buffer.from(buffer), 0o600);
        return { path };
      });
      if (!written.ok) return written;
      const opened = await attempt(async () => ({ error: await shell.openPath(written.path) }));
      return opened.error ? { ok: false, error: opened.error } : written;
    },

    'attachment:save': (file) =>
      attempt(async () => {
        const { name, mimeType, category } = file;
        const bytes = 'filePath' in file ? await readPending(file.filePath) : file.buffer;
        if (!bytes?.length || !name) throw new Error('Missing buffer or name');
        const stored = storedName(name, mimeType);
        const path = category
          ? places._uniqueCategoryPath(stored, category)
          : places._uniqueArchivePath(stored);
        _atomicWriteSync(path, Buffer.from(bytes));
        return { path };
      }),

    async 'health:pick-attachment'({ childId }) {
      const picked = await attempt(async () => {
        const accept = HEALTH_FILES.map((extension) => `.${extension}`);
        return { files: await shell.pickFiles({ accept }) };
      });
      if (!picked.ok) return picked;
      const [source] = picked.files;
      if (!source) return { ok: false, canceled: true };
      return attempt(async () => {
        const isImage = IMAGE_EXTS.has(extensionOf(source));
        const category = `health/${childId || 'general'}`;
        const path = isImage
          ? (await media._importImage(source)).path
          : await media.copyIn(source, () => places._uniqueCategoryPath(basename(source), category));
        const mime = _MIME[extensionOf(path)] ?? (isImage ? 'image/jpeg' : 'application/octet-stream');
        return { path, name: basename(path), mime, isImage };
      });
    },
  };

  async function readPending(path: string): Promise<Uint8Array> {
    if (!isInside(places.attachmentsDir, String(path))) throw new Error('path outside pending dir');
    return readFile(path);
  }
}

function isShown(file: string): boolean {
  return DOCUMENT_EXTS.has(extensionOf(file)) || IMAGE_EXTS.has(extensionOf(file));
}

/**
 * Letters and health reports are nobody else's business. Where the folder is another user's of this computer, one with a
 * name of its own takes its place.
 */
function privateFolder(folder: string): string {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    if (lstatSync(folder).isDirectory()) {
      chmodSync(folder, 0o700);
      return folder;
    }
  } catch {
    // Only its owner can close it.
  }
  return mkdtempSync(`${folder}-`);
}

function removeOld(previews: string): void {
  const folder = dirname(previews);
  quietly(() => {
    for (const name of readdirSync(folder))
      if (name.startsWith(basename(previews)))
        quietly(() => rmSync(join(folder, name), { recursive: true, force: true }));
  });
}

/** The name up to its first dot, with the extension of its type. */
function storedName(name: string, mimeType = ''): string {
  const picture = /image\/(jpe?g|png|gif|webp)\b/i.exec(mimeType)?.[1]!.toLowerCase();
  const extension = picture?.replace('jpeg', 'jpg') ?? (/\.([^.]+)$/.exec(name)?.[1] || 'bin');
  return `${name.split('.', 1)[0]!.replace(/[^A-Za-z0-9-]/g, '_')}.${extension}`;
}
