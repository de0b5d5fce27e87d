// What the window does for the host: everything for which a browser already has the system's own dialog, notice or
// clipboard.

import type { Protocol } from 'devtools-protocol';
import type { NoticeOptions, Shell } from '../index';
import { OWN_WORLD, type PageServices, type ServiceNote } from '../page-start';
import { pathsOf } from './files';
import type { Browser } from './launch';

export interface WindowServices extends Pick<Shell, 'pickFiles' | 'clipboard'> {
  readonly isOnBattery: () => Promise<boolean>;
  /** Settles once the notice shows. */
  showNotice(notice: NoticeOptions): Promise<void>;
  /** Takes what the page tells of its own accord. */
  readonly heard: (note: ServiceNote) => void;
}

export function createWindowServices(
  window: () => Browser,
  onBattery: (onBattery: boolean) => void,
): WindowServices {
  const notices = new Map<number, () => void>();
  let lastNotice = 0;
  let turn: Promise<unknown> = Promise.resolve();

  async function call<Name extends keyof PageServices>(
    name: Name,
    args: Parameters<PageServices[Name]>,
    returnByValue = true,
  ): Promise<Protocol.Runtime.RemoteObject> {
    const { page, pageId } = window();
    const world = { frameId: pageId, worldName: OWN_WORLD };
    const { executionContextId } = await page.send('Page.createIsolatedWorld', world);
    const { result, exceptionDetails } = await page.send('Runtime.callFunctionOn', {
      executionContextId,
      functionDeclaration: `function (...args) { return services.${name}(...args) }`,
      arguments: args.map((value) => ({ value: value as unknown })),
      userGesture: true,
      awaitPromise: true,
      returnByValue,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result;
  }

  /** The page may do these things only while the host asks for them, one at a time. */
  function permitted<T>(name: string, use: () => Promise<T>): Promise<T> {
    const next = turn.then(async () => {
      const { devtools } = window();
      await devtools.send('Browser.setPermission', { permission: { name }, setting: 'granted' });
      try {
        return await use();
      } finally {
        await devtools.send('Browser.setPermission', { permission: { name }, setting: 'denied' });
      }
    });
    turn = next.catch(() => undefined);
    return next;
  }

  const read = async (what: 'text' | 'picture'): Promise<string | null> =>
    (await permitted('clipboard-read', () => call('readClipboard', [what]))).value as string | null;

  return {
    async pickFiles({ accept = [], multiple = false }) {
      const { objectId } = await call('chooseFiles', [accept.join(), multiple], false);
      return objectId ? pathsOf(window().page, objectId) : [];
    },
    isOnBattery: async () => (await call('isOnBattery', [])).value === true,

    clipboard: {
      readText: async () => (await read('text')) ?? '',
      async writeText(text) {
        await permitted('clipboard-write', () => call('writeClipboard', [text]));
      },
      async readImage() {
        const picture = await read('picture');
        return picture === null ? null : Buffer.from(picture, 'base64');
      },
    },

    async showNotice({ title, body, urgency, onClick }) {
      const id = ++lastNotice;
      notices.set(id, onClick);
      await permitted('notifications', () => call('showNotice', [id, title, body, urgency === 'critical']));
    },

    heard(note) {
      if ('onBattery' in note) return onBattery(note.onBattery);
      if (note.clicked) notices.get(note.notice)?.();
      notices.delete(note.notice);
    },
  };
}
