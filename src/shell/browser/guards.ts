// Keeps the window on the app's pages, hands addresses that want a window of their own to the host, and decides what
// a page may ask of the system.

import type { Protocol } from 'devtools-protocol';
import { randomBytes } from 'node:crypto';
import { mayNavigateTo } from '../navigation';
import { OWN_WORLD, type GuardNote, type GuardStart, type ServiceNote } from '../page-start';
import type { DevTools, Session } from './devtools';
import { followFrames } from './frames';
import type { Browser } from './launch';

export interface GuardOptions {
  /** The built script of `shell/page/guards.ts`. */
  script: string;
  holdClose: boolean;
  onNewWindow: (url: string) => void;
  onVisible: (visible: boolean) => void;
  onServiceNote: (note: ServiceNote) => void;
}

export async function guardWindow(
  { devtools, page, pageId }: Browser,
  { script, holdClose, onNewWindow, onVisible, onServiceNote }: GuardOptions,
): Promise<void> {
  const start: GuardStart = { binding: `tell${randomBytes(8).toString('hex')}`, holdClose };
  const source = `(function (guardStart) {${script}\n})(${JSON.stringify(start)});`;

  async function watch(session: Session): Promise<void> {
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name !== start.binding) return;
      const note = JSON.parse(payload) as GuardNote;
      if ('newWindow' in note) onNewWindow(note.newWindow);
      else if ('visible' in note) onVisible(note.visible);
      else onServiceNote(note);
    });
    // The guards' script refuses new windows before they open; this tells of those that got past it.
    session.on('Page.windowOpen', ({ url }) => onNewWindow(url));
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: start.binding, executionContextName: OWN_WORLD }),
      // A frame whose content came with its markup has begun before anybody could attach to it.
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source,
        worldName: OWN_WORLD,
        runImmediately: session !== page,
      }),
      followFrames(devtools, session, watch),
    ]);
  }

  page.on('Fetch.requestPaused', ({ requestId, frameId, request }) => {
    const refused = frameId === pageId && !mayNavigateTo(request.url);
    const decided = refused
      ? page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      : page.send('Fetch.continueRequest', { requestId });
    decided.catch(() => undefined);
  });

  // Windows that got past the guards' script, and those that the browser's own keys open: none becomes a browser beside the
  // app. What is about to be printed is shown as a page, too.
  devtools.on('Target.attachedToTarget', ({ sessionId, targetInfo, waitingForDebugger }) => {
    const { type, url, targetId } = targetInfo;
    if (type === 'page' && targetId !== pageId && !/^(devtools:|chrome:\/\/print\/)/.test(url))
      devtools.send('Target.closeTarget', { targetId }).catch(() => undefined);
    if (waitingForDebugger)
      devtools
        .session(sessionId)
        .send('Runtime.runIfWaitingForDebugger')
        .catch(() => undefined);
  });

  await Promise.all([
    watch(page),
    page.send('Fetch.enable', { patterns: [{ urlPattern: 'http*', resourceType: 'Document' }] }),
    grantPermissions(devtools),
  ]);
}

/** Grants these everywhere and refuses everything else without asking. */
async function grantPermissions(devtools: DevTools): Promise<void> {
  const capture: Protocol.Browser.PermissionType[] = ['audioCapture', 'videoCapture'];
  try {
    // A family's relay may stand on this computer or in the house; recent browsers ask before a page reaches there.
    const permissions = [...capture, 'localNetwork', 'loopbackNetwork'] as typeof capture;
    await devtools.send('Browser.grantPermissions', { permissions });
  } catch {
    await devtools.send('Browser.grantPermissions', { permissions: capture });
  }
}
