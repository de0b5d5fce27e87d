import type { DevTools, Session } from './devtools';

/**
 * Frames of other sites, and sandboxed ones such as the body of a mail, run in processes of their own, each with its own
 * session. None of them begins before `watch` is through with it.
 */
export async function followFrames(
  devtools: DevTools,
  page: Session,
  watch: (frame: Session) => Promise<void>,
): Promise<void> {
  page.on('Target.attachedToTarget', ({ sessionId }) => {
    const frame = devtools.session(sessionId);
    watch(frame)
      .then(() => frame.send('Runtime.runIfWaitingForDebugger'))
      .catch(() => undefined);
  });
  await page.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [{ type: 'iframe' }],
  });
}
