// Where a site's pages may go, and what they load that the browser would save: that is stopped before there is a file, and
// handed over.

import type { SiteWindowOptions } from '../index';
import type { Session } from './devtools';
import { followFrames } from './frames';
import type { Browser } from './launch';
import { savedName } from './site-download';

type Rules = Pick<SiteWindowOptions, 'allowNavigation' | 'onDownload' | 'onTopResponse'>;

/** What an address answered, for when the browser takes it for a download; null: no more is to be said of it. */
type Heard = { chain: string[]; mime: string; total: number } | null;

/** How many requests are remembered; a download begins right after its own. */
const REMEMBERED = 500;

export async function watchTraffic(
  { devtools, page, pageId }: Browser,
  { allowNavigation, onDownload, onTopResponse }: Rules,
  /** Shows in the window what a page wanted to open in another. */
  load: (url: string) => void,
): Promise<void> {
  const chains = new Map<string, string[]>();
  const heard = new Map<string, Heard>();

  async function watch(session: Session): Promise<void> {
    session.on('Fetch.requestPaused', (paused) => {
      const { requestId, request, frameId, redirectedRequestId = '' } = paused;
      const { url } = request;
      const onTop = frameId === pageId;
      const goOn = (): void =>
        void session.send('Fetch.continueRequest', { requestId }).catch(() => undefined);
      const stop = (): void =>
        void session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }).catch(() => undefined);

      if (paused.responseStatusCode === undefined && !paused.responseErrorReason)
        return allowNavigation(url, redirectedRequestId ? 'redirect' : 'navigation', onTop) ? goOn() : stop();

      const chain = [...(chains.get(redirectedRequestId) ?? []), url];
      remember(chains, requestId, chain);
      const status = paused.responseStatusCode ?? 0;
      if (status >= 300 && status < 400) return goOn();
      const header = (name: string): string =>
        paused.responseHeaders?.find((each) => each.name.toLowerCase() === name)?.value ?? '';
      const mime = header('content-type');
      const total = Number(header('content-length')) || 0;
      const name = status < 300 ? savedName(url, mime, header('content-disposition')) : null;
      // Left to itself the browser would have written a megabyte before it asks whether it may.
      if (name === null) goOn();
      else stop();
      remember(heard, url, name === null && status < 300 ? { chain, mime, total } : null);
      if (onTop && status) onTopResponse(url, status);
      if (name !== null) onDownload({ url, chain, name, mime, total });
    });
    session.on('Page.windowOpen', ({ url }) => {
      if (allowNavigation(url, 'new-window', true)) load(url);
    });
    await Promise.all([
      session.send('Page.enable'),
      session.send('Fetch.enable', {
        patterns: [
          { urlPattern: '*', resourceType: 'Document', requestStage: 'Request' },
          { urlPattern: '*', resourceType: 'Document', requestStage: 'Response' },
        ],
      }),
      followFrames(devtools, session, watch),
    ]);
  }

  // A second window is closed while it still waits to begin: left to run it would load its address as well.
  devtools.on('Target.attachedToTarget', ({ sessionId, targetInfo, waitingForDebugger }) => {
    const { type, targetId } = targetInfo;
    if (type === 'page' && targetId !== pageId)
      devtools.send('Target.closeTarget', { targetId }).catch(() => undefined);
    else if (waitingForDebugger)
      devtools
        .session(sessionId)
        .send('Runtime.runIfWaitingForDebugger')
        .catch(() => undefined);
  });
  // What the head of an answer didn't give away, or had no answer. It is refused all the same.
  devtools.on('Browser.downloadWillBegin', ({ url, suggestedFilename: name }) => {
    const facts = heard.has(url) ? heard.get(url) : { chain: [url], mime: '', total: 0 };
    if (facts) onDownload({ url, name, ...facts });
  });

  await Promise.all([
    devtools.send('Browser.setDownloadBehavior', { behavior: 'deny', eventsEnabled: true }),
    // The one that also holds where the sign-in is kept in memory.
    page.send('Page.setDownloadBehavior', { behavior: 'deny' }),
    watch(page),
  ]);
}

function remember<T>(map: Map<string, T>, key: string, value: T): void {
  map.delete(key);
  map.set(key, value);
  if (map.size > REMEMBERED) map.delete(map.keys().next().value!);
}
