// The page's end of the bridge. It runs before any script of the page, in every document of the window, and leaves
// nothing behind that a page could use: only the app's own page, on top, gets a transport.

import type { Transport } from '../../shared/bridge/table';
import { packMessage, unpackMessage } from '../message';
import type { PageStart } from '../page-start';
import { placeDroppedFiles } from './drops';

type FromHost = [id: number, ok: boolean, answer: unknown] | [channel: string, payload: unknown];

interface Call {
  resolve: (answer: unknown) => void;
  reject: (error: Error) => void;
  isLarge?: boolean;
}

/** Above this a message goes as a blob, which the host reads without keeping the page from its work. */
const LARGE = 64 * 1024;

export function connectToHost({ page, binding, token }: PageStart): Transport | null {
  const globals = globalThis as unknown as Record<string, unknown>;
  const send = globals[binding] as ((text: string) => void) | undefined;
  delete globals[binding];
  if (!send || window !== window.top || location.href.replace(/#.*$/s, '') !== new URL(page).href)
    return null;

  const calls = new Map<number, Call>();
  const listeners = new Map<string, (payload: unknown) => void>();
  let lastId = 0;

  const receive = (message: FromHost): void => {
    if (typeof message[0] === 'string') {
      try {
        listeners.get(message[0])?.(message[1]);
      } catch (error) {
        // The host called this, so nobody else would report it.
        reportError(error);
      }
      return;
    }
    const [id, ok, answer] = message as [number, boolean, unknown];
    const call = calls.get(id);
    calls.delete(id);
    if (ok) call?.resolve(answer);
    else call?.reject(new Error(String(answer)));
  };

  // The host calls `deliver` with a message, or with null when it put a large one as a file into `files`. With `id` the
  // file holds the bare answer to that call: as JSON, or with `type` as a picture or as it is.
  const files = Object.assign(document.createElement('input'), { type: 'file' });
  let arrived = Promise.resolve();
  const deliver = async (text: string | null, id?: number, type?: string): Promise<void> => {
    const file = files.files?.[0];
    // So that no later call can take this file for its own.
    files.value = '';
    const earlier = arrived;
    let done = (): void => undefined;
    arrived = new Promise((resolve) => void (done = resolve));
    try {
      const bytes = text === null ? new Uint8Array(await file!.arrayBuffer()) : fromBase64(text);
      const bare = (): unknown => {
        if (type === 'bytes') return bytes;
        if (type) return { ok: true, dataUrl: `data:${type};base64,${toBase64(bytes)}` };
        return JSON.parse(new TextDecoder().decode(bytes));
      };
      const message = id ? [id, true, bare()] : unpackMessage(bytes);
      await earlier;
      receive(message as FromHost);
    } finally {
      done();
    }
  };

  // A large message waits here until the host fetches it, and so do files that it is to find on disk. Handing them over
  // on the console would keep them in memory.
  const outgoing = new Map<number, Blob | File[]>();
  const fetchWaiting = (id: number): Blob | File[] | undefined => {
    const waiting = outgoing.get(id);
    outgoing.delete(id);
    return waiting;
  };
  console.debug(token, deliver, files, fetchWaiting);

  // The blob would be gone with the page. The host lets the page go once it has read it, also when it is the page's last word.
  let leaving: Event | null = null;
  addEventListener('beforeunload', (event) => {
    leaving = event;
    if ([...calls.values()].some(({ isLarge }) => isLarge)) event.preventDefault();
  });

  placeDroppedFiles(
    (dropped) =>
      new Promise((resolve, reject) => {
        const id = ++lastId;
        calls.set(id, { resolve: resolve as (answer: unknown) => void, reject });
        outgoing.set(id, dropped);
        send(`${id}=${dropped.length}`);
      }),
  );

  return {
    request: (channel, args) =>
      new Promise((resolve, reject) => {
        const pieces: Blob[] = [];
        const last = packMessage([channel, args], (piece) => pieces.push(new Blob([piece as BlobPart])));
        const id = ++lastId;
        const isLarge = pieces.length > 0 || last.length > LARGE;
        calls.set(id, { resolve, reject, isLarge });
        if (!isLarge) return send(`${id} ${toBase64(last)}`);
        leaving?.preventDefault();
        const message = new Blob([...pieces, last as BlobPart]);
        outgoing.set(id, message);
        send(`${id}+${message.size}`);
      }),
    listen: (channel, listener) => void listeners.set(channel, listener),
  };
}

/**
 * Asked by a script, a new window takes the same way as a link to one: it is refused, and its address may open
 * outside the app.
 */
export function refuseOpenedWindows(): void {
  window.open = (address) => {
    if (address) {
      const link = Object.assign(document.createElement('a'), { href: String(address), target: '_blank' });
      document.documentElement.append(link);
      link.click();
      link.remove();
    }
    return null;
  };
}

// Current browsers turn bytes into base64 by themselves; older ones take the long way.

function toBase64(bytes: Uint8Array): string {
  const current = bytes as { toBase64?: () => string };
  if (current.toBase64) return current.toBase64();
  let text = '';
  for (let at = 0; at < bytes.length; at += 0x8000)
    text += String.fromCharCode(...bytes.subarray(at, at + 0x8000));
  return btoa(text);
}

function fromBase64(text: string): Uint8Array {
  const current = Uint8Array as { fromBase64?: (text: string) => Uint8Array };
  return current.fromBase64?.(text) ?? Uint8Array.from(atob(text), (each) => each.charCodeAt(0));
}
