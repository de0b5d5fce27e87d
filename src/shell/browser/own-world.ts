// Calls what the guards' script keeps for the host, in the world where the page's own scripts can't see it.

import type { Protocol } from 'devtools-protocol';
import type { PageServices } from '../page-start';
import type { Browser } from './launch';

/** The guards' script runs in the world of this name. */
export const OWN_WORLD = 'kinhaven-guards';

export async function callPage<Name extends keyof PageServices>(
  { page, pageId }: Pick<Browser, 'page' | 'pageId'>,
  name: Name,
  args: Parameters<PageServices[Name]>,
  returnByValue = true,
): Promise<Protocol.Runtime.RemoteObject> {
  const { executionContextId } = await page.send('Page.createIsolatedWorld', {
    frameId: pageId,
    worldName: OWN_WORLD,
  });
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
