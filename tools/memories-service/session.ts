// A sign-in without a browser, for what only fetches.

import { request } from 'node:https';
import type { MemoriesService } from './server';

/** The value of the cookie `session`. */
export async function signIn(
  { snapchat }: MemoriesService['settings'],
  certificate: string,
): Promise<string> {
  const port = snapchat.accountHost.split(':')[1];
  const location = await new Promise<string>((resolve, reject) => {
    const call = request(`https://127.0.0.1:${port}/login`, {
      method: 'POST',
      ca: certificate,
      servername: 'localhost',
      headers: { host: `auth.localhost:${port}`, connection: 'close' },
    });
    call.on('response', (answer) => resolve(answer.resume().headers.location!));
    call.on('error', reject).end();
  });
  return new URL(location).searchParams.get('is')!;
}

/** The address of a part's "Download", by its place from 1. It asks for the sign-in, and leads to a fresh link. */
export function downloadOf({ snapchat }: MemoriesService['settings'], part: number): string {
  return `https://${snapchat.accountHost}/v2/download-my-data/part?at=${part - 1}`;
}
