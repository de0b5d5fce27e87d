// Puts a finished page (a newsletter, a birthday card, a recipe) into a parent's hands: as a file where they choose, or as
// a picture for a message. Nothing is sent anywhere.

import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import type { newsletter } from '../../shared/bridge/newsletter';
import type { Handlers } from '../../shared/bridge/table';
import { attempt } from '../core/failures';
import { _atomicWriteSync } from '../core/atomic-write';
import type { Host } from '../core/host';
import { safeSegment } from '../core/win-names';

/** 0.4 inch on every side. */
const MARGIN = 0.4 * 25.4;

/** `pickedPaths` gathers what a parent chose in a dialog: the page may open those files again. */
export function newsletterChannels(
  { shell, dataDir, now }: Pick<Host, 'shell' | 'dataDir' | 'now'>,
  pickedPaths: Set<string>,
): Handlers<typeof newsletter> {
  return {
    async 'newsletter:pick-place'({ defaultName = 'kinhaven-newsletter', format }) {
      const ext = extensionOf(format);
      const picked = await attempt(async () => {
        const desktop = (await shell.userFolders()).desktop ?? homedir();
        const path = await shell.pickSavePath({
          defaultPath: join(desktop, safeSegment(`${defaultName}.${ext}`)),
          filter: { name: ext.toUpperCase(), ext },
        });
        return { path };
      });
      if (!picked.ok) return picked;
      if (!picked.path) return { ok: false, canceled: true };
      pickedPaths.add(resolve(picked.path));
      return { ok: true, filePath: picked.path };
    },

    'newsletter:export': ({ html, format, filePath }) =>
      attempt(async () => {
        if (!pickedPaths.has(resolve(filePath))) throw new Error('Choose where to save it first.');
        const margin = { top: MARGIN, right: MARGIN, bottom: MARGIN, left: MARGIN };
        _atomicWriteSync(
          filePath,
          extensionOf(format) === 'html' ? html : await shell.htmlToPdf(html, { margin }),
        );
        return { filePath };
      }),

    'newsletter:image': ({ html, name = 'kinhaven-share', width = 760 }) =>
      attempt(async () => {
        const picture = await shell.htmlToPng(html, { width, minHeight: 400, maxHeight: 8000 });
        const folder = join(dataDir, 'shares');
        mkdirSync(folder, { recursive: true });
        const filePath = join(folder, `${safeSegment(name.split(/[\\/]/).at(-1))}-${now()}.png`);
        _atomicWriteSync(filePath, picture);
        return { filePath, bytes: picture.length };
      }),
  };
}

function extensionOf(format: string | undefined): 'html' | 'pdf' {
  return format === 'html' ? 'html' : 'pdf';
}
