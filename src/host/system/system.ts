// The small services of the operating system that a page can't reach by itself.

import type { clipboard } from '../../shared/bridge/clipboard';
import type { openers } from '../../shared/bridge/openers';
import type { system } from '../../shared/bridge/system';
import type { Handlers } from '../../shared/bridge/table';
import { attempt } from '../core/failures';
import type { Host } from '../core/host';
import { openerChannels } from './openers';
import { qrPicture } from './qr';

export interface SystemOptions {
  /** The files that a parent has saved through a dialog since the app started. */
  pickedPaths: ReadonlySet<string>;
  /** Brings the app's window forward. */
  showWindow?: () => void;
}

export function systemChannels(
  host: Pick<Host, 'shell' | 'dataDir' | 'platform' | 'version' | 'log'>,
  { pickedPaths, showWindow = () => undefined }: SystemOptions,
): Handlers<typeof openers> & Handlers<typeof system> & Handlers<typeof clipboard> {
  const { shell, log } = host;
  return {
    ...openerChannels(host, pickedPaths),

    async notify({ title, body = '', urgency = 'normal' }) {
      try {
        await shell.notify({ title, body, urgency, onClick: showWindow });
        return { ok: true };
      } catch (error) {
        log('notification-failed', (error as Error).message);
        return { ok: false, error: 'Notifications not supported' };
      }
    },

    'qr:make': ({ text }) =>
      attempt(async () => ({
        dataUrl: await qrPicture(text, { width: 160, margin: 1, dark: '#181610', light: '#ffffff' }),
      })),

    'clipboard:read': () => attempt(async () => ({ text: await shell.clipboard.readText() })),

    'clipboard:write': ({ text }) =>
      attempt(async () => {
        await shell.clipboard.writeText(text);
        return {};
      }),

    'clipboard:read-image': () =>
      attempt(async () => {
        const picture = await shell.clipboard.readImage();
        if (!picture) throw new Error('No image on clipboard');
        return { dataUrl: `data:image/png;base64,${Buffer.from(picture).toString('base64')}` };
      }),
  };
}
