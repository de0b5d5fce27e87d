// The host's end of the bridge: answers the calls of the app's own page and hands it events.

import { randomBytes, randomUUID } from 'node:crypto';
import { copyFileSync, linkSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { Written, type MainWindowOptions, type Plain } from '../index';
import { packMessage, unpackMessage } from '../message';
import type { PageStart } from '../page-start';
import type { Session } from './devtools';
import { pathsOf } from './files';

export interface Bridge {
  readonly emit: (channel: string, payload: unknown) => void;
  /** Settles once the page's script and its way to the host are in place. */
  readonly ready: Promise<unknown>;
  /** A call of the page is still on its way. */
  readonly isTaking: () => boolean;
  /** Settles once the host has taken every call that the page has made so far. */
  readonly settled: () => Promise<void>;
  /** Tells the bridge's own line among the page's console messages. */
  isOwnLine(text: unknown): boolean;
}

/** Above this a message to the page crosses as a file, in a sixth of the time that the pipe takes. */
const LARGE = 64 * 1024;
/** How much of a message from the page one read asks for. Longer texts take the host several times as long. */
const PART = 64 * 1024;

/** The page's side of one load: its script context and the objects that it handed over. */
interface Page {
  context: number;
  deliver: string;
  files: string;
  fetchWaiting: string;
  /** Calls are taken in the order in which they were made, however long each takes to arrive. */
  turn: Promise<unknown>;
}

export function openBridge(
  session: Session,
  mainFrame: string,
  { page: ownPage, bridge }: Pick<MainWindowOptions, 'page' | 'bridge'>,
  transferDir: string,
): Bridge {
  const start: PageStart = {
    page: ownPage,
    binding: `send${randomBytes(8).toString('hex')}`,
    token: randomUUID(),
    values: bridge.values,
  };
  let mainContext = 0;
  let address = '';
  let current: Page | null = null;
  let lastFile = 0;
  let onTheirWay = 0;
  rmSync(transferDir, { recursive: true, force: true });

  // Bindings reach every frame and every page of the window. Only the main frame is answered, only in the context
  // that the app's own script connected, and only while it shows the app's own page.
  session.on('Page.frameNavigated', ({ frame }) => {
    if (!frame.parentId) address = frame.url;
  });
  session.on('Runtime.executionContextCreated', ({ context }) => {
    const { isDefault, frameId } = context.auxData as { isDefault: boolean; frameId: string };
    if (!isDefault || frameId !== mainFrame) return;
    mainContext = context.id;
    current = null;
  });
  session.on('Runtime.consoleAPICalled', ({ args, executionContextId }) => {
    const [token, deliver, files, fetchWaiting] = args;
    if (token?.value !== start.token || executionContextId !== mainContext) return;
    current = {
      context: executionContextId,
      deliver: deliver!.objectId!,
      files: files!.objectId!,
      fetchWaiting: fetchWaiting!.objectId!,
      turn: Promise.resolve(),
    };
  });
  // `<number> <message in base64>`, `<number>+<size>` for one that is to be fetched, or `<number>=<count>` for files
  // whose places on disk the page asks for.
  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    if (name !== start.binding || executionContextId !== current?.context) return;
    const [, id, kind, rest] = /^(\d+)([ +=])(.*)$/s.exec(payload) ?? [];
    if (!rest) return;
    if (kind === '=') return void placeFiles(current, Number(id));
    const packed = kind === '+' ? fetchLarge(current, Number(id), Number(rest)) : Buffer.from(rest, 'base64');
    take(current, Number(id), packed);
  });

  function take(page: Page, id: number, packed: Uint8Array | Promise<Uint8Array>): void {
    if (!isSameFile(address, ownPage)) return;
    onTheirWay++;
    page.turn = Promise.all([packed, page.turn])
      .then(
        ([message]) => void answer(page, id, message),
        (error: Error) => void deliver(page, [id, false, error.message]),
      )
      .finally(() => {
        onTheirWay--;
      });
  }

  async function placeFiles(page: Page, id: number): Promise<void> {
    try {
      if (!isSameFile(address, ownPage)) return;
      const paths = await pathsOf(session, await fetchWaiting(page, id));
      await deliver(page, [id, true, paths]);
    } catch (error) {
      await deliver(page, [id, false, (error as Error).message]);
    }
  }

  async function fetchWaiting(page: Page, id: number): Promise<string> {
    const { result } = await session.send('Runtime.callFunctionOn', {
      objectId: page.fetchWaiting,
      functionDeclaration: 'function (id) { return this(id) }',
      arguments: [{ value: id }],
    });
    return result.objectId!;
  }

  async function fetchLarge(page: Page, id: number, size: number): Promise<Uint8Array> {
    const objectId = await fetchWaiting(page, id);
    const { uuid } = await session.send('IO.resolveBlob', { objectId });
    const handle = `blob:${uuid}`;
    const reads = Array.from({ length: Math.ceil(size / PART) }, () =>
      session.send('IO.read', { handle, size: PART }),
    );
    const parts = await Promise.all(reads);
    session.send('IO.close', { handle }).catch(() => undefined);
    session.send('Runtime.releaseObject', { objectId }).catch(() => undefined);
    return Buffer.concat(parts.map(({ data }) => Buffer.from(data, 'base64')));
  }

  async function answer(page: Page, id: number, packed: Uint8Array): Promise<void> {
    try {
      const [channel, args] = unpackMessage(packed) as [string, Plain[]];
      let answer: unknown = await bridge.handle(channel, args);
      if (answer instanceof Written) {
        const { file, type } = answer;
        if (await deliverFile(page, (twin) => twinOf(file, twin), id, type)) return;
        answer = await answer.read();
      }
      await deliver(page, [id, true, answer]);
    } catch (error) {
      await deliver(page, [id, false, error instanceof Error ? error.message : String(error)]);
    }
  }

  async function deliver(page: Page, message: unknown[]): Promise<void> {
    const pieces: Uint8Array[] = [];
    const last = packMessage(message, (piece) => pieces.push(Buffer.from(piece)));
    const packed = Buffer.concat([...pieces, last]);
    const write = (file: string): void => writeFileSync(file, packed, { mode: 0o600 });
    if (packed.length > LARGE && (await deliverFile(page, write))) return;
    await call(page, packed.toString('base64'));
  }

  /** False when there is no room for the file or the page can't read it; the message then takes the slow way. */
  async function deliverFile(
    page: Page,
    write: (file: string) => void,
    id?: number,
    type?: string,
  ): Promise<boolean> {
    const file = join(transferDir, String(++lastFile));
    try {
      mkdirSync(transferDir, { recursive: true, mode: 0o700 });
      write(file);
      const put = session.send('DOM.setFileInputFiles', { objectId: page.files, files: [file] });
      const [taken] = await Promise.all([call(page, null, id, type), put]);
      return taken;
    } catch {
      return false;
    } finally {
      rmSync(file, { force: true });
    }
  }

  /** False when the page could not take the message. A page that is gone has nothing left to take. */
  async function call(page: Page, text: string | null, id?: number, type?: string): Promise<boolean> {
    try {
      const { exceptionDetails } = await session.send('Runtime.callFunctionOn', {
        objectId: page.deliver,
        functionDeclaration: 'function (text, id, type) { return this(text, id, type) }',
        arguments: [{ value: text }, { value: id }, { value: type }],
        awaitPromise: true,
        returnByValue: true,
      });
      return !exceptionDetails;
    } catch {
      return true;
    }
  }

  const source = `(function (pageStart) {${bridge.script}\n})(${JSON.stringify(start)});`;
  return {
    emit: (channel, payload) => void (current && deliver(current, [channel, payload])),
    ready: Promise.all([
      session.send('Runtime.addBinding', { name: start.binding }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source }),
    ]),
    isTaking: () => onTheirWay > 0,
    async settled() {
      // The page hears that it is about to go, and what it sends then arrives before the answer to this.
      const expression = "dispatchEvent(new Event('beforeunload', { cancelable: true }))";
      await session.send('Runtime.evaluate', { expression });
      await current?.turn;
    },
    isOwnLine: (text) => text === start.token,
  };
}

/** A second name for it, and where that can't be, or where nobody may replace what the page still reads, a copy. */
function twinOf(file: string, twin: string): void {
  try {
    if (process.platform === 'win32') throw new Error('Replacing would fail.');
    linkSync(file, twin);
  } catch {
    copyFileSync(file, twin);
  }
}

/** Compares as files, because browser and host don't encode every character of an address alike. */
export function isSameFile(address: string, page: string): boolean {
  try {
    return fileURLToPath(address) === fileURLToPath(page);
  } catch {
    return false;
  }
}
