// What the page may hand to the system's own programs, and what it learns about the computer.

import { statSync } from 'node:fs';
import { arch, freemem, homedir, totalmem } from 'node:os';
import { resolve } from 'node:path';
import type { openers } from '../../shared/bridge/openers';
import type { system } from '../../shared/bridge/system';
import type { Handlers } from '../../shared/bridge/table';
import { attempt, inWords } from '../core/failures';
import { _MIME, DOCUMENT_EXTS, extensionOf } from '../archive/media-types';
import { isInside } from '../archive/places';
import type { Host } from '../core/host';

type OpenerChannels = Pick<Handlers<typeof openers>, 'shell:open-path' | 'shell:show-in-folder'> &
  Handlers<typeof system>;

/** Papers that a family files beside those that Kinhaven reads itself. */
const MORE_DOCUMENTS = new Set('.pages .numbers .key .odt .ods .odp .xls .xlsx .ppt .pptx'.split(' '));

/** `pickedPaths` are the files that a parent has saved through a dialog since the app started. */
export function openerChannels(
  { shell, dataDir, platform, version }: Pick<Host, 'shell' | 'dataDir' | 'platform' | 'version'>,
  pickedPaths: ReadonlySet<string>,
): OpenerChannels {
  const inGiB = (bytes: number): number => Math.round(bytes / 2 ** 30);

  return {
    async 'shell:open-path'(path) {
      const file = resolve(String(path ?? ''));
      const isPicked = pickedPaths.has(file);
      if (!isPicked && file !== resolve(dataDir) && !isInside(dataDir, file))
        return 'Kinhaven opens only what lies in your family’s archive.';
      try {
        if (isPicked || isHarmless(file)) return await shell.openPath(file);
        await shell.showInFolder(file);
        return '';
      } catch (error) {
        return inWords(error) || 'This computer can’t open it.';
      }
    },

    'shell:show-in-folder': (path) =>
      attempt(async () => {
        await shell.showInFolder(resolve(path));
        return {};
      }),

    async 'shell:open'(url) {
      const address = URL.canParse(url) ? new URL(url) : null;
      if (!address || !['https:', 'mailto:', 'sms:'].includes(address.protocol))
        throw new Error('Kinhaven doesn’t open addresses of this kind.');
      await shell.openExternal(address.href);
    },

    'system:info': () => ({
      platform,
      arch: arch(),
      totalMemoryGB: inGiB(totalmem()),
      freeMemoryGB: inGiB(freemem()),
      homeDir: homedir(),
      dataDir,
      appVersion: version,
    }),
  };
}

/**
 * Files come from phones, mail and other computers under names that their senders chose: one click must not run a program.
 * A folder with an extension can be one too, on macOS.
 */
function isHarmless(file: string): boolean {
  const extension = extensionOf(file);
  if (!extension) return statSync(file, { throwIfNoEntry: false })?.isDirectory() ?? true;
  return extension in _MIME || DOCUMENT_EXTS.has(extension) || MORE_DOCUMENTS.has(extension);
}
