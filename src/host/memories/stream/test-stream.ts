// The computer that keeps a family's archive, with the memories' window open and a parent who has signed in. Either the window
// presses "Download" by itself, or the parent does when they are asked. The window is played; the parts come from the stand-in of the service, and the rest goes its real ways. The computer can be
// switched off at any moment, and goes on with what lies in its folder.

import { createHash } from 'node:crypto';
import { cpSync, mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs';
import { globalAgent } from 'node:https';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { Window } from 'happy-dom';
import { expect, onTestFinished } from 'vitest';
import type { MemoriesService } from '../../../../tools/memories-service/server';
import { downloadOf, signIn } from '../../../../tools/memories-service/session';
import type { Phone } from '../../../../tools/phone';
import type { LocalRelay } from '../../../../tools/relay/server';
import type { SnapSummary } from '../../../shared/bridge/snap-run';
import type { SnapWindowEvent } from '../../../shared/bridge/snap-window';
import { defaultSettings } from '../../../shared/settings';
import { requestAs } from '../../../shell/browser/site-request';
import type { SiteWindow, SiteWindowOptions } from '../../../shell/index';
import { archiveOf } from '../test-memories';
import type { TestMemory } from './test-export';

export interface StartOptions {
  service: MemoriesService;
  relay: LocalRelay;
  phone: Phone;
  /** The window leaves the pressing to the parent. */
  byHand?: true;
  env?: Record<string, string>;
  free?: () => number | null;
}

/** Waits of hours take milliseconds. */
const QUICK = {
  KINHAVEN_SNAP_COOL_MS: '20',
  KINHAVEN_SNAP_BACKOFF_MS: '1',
  KINHAVEN_SNAP_STALL_MS: '400',
  KINHAVEN_SNAP_KEEPALIVE_MS: '20',
  KINHAVEN_SNAP_PRESS_GAP_MS: '0',
  KINHAVEN_SNAP_PRESS_POLL_MS: '200',
};

export type StreamComputer = Awaited<ReturnType<typeof startComputer>>;

/** With `dir`: the computer that was switched off, after it was switched on again. */
export async function startComputer(
  { service, relay, phone, byHand, env, free = () => null }: StartOptions,
  dir?: string,
) {
  const { ca } = globalAgent.options;
  globalAgent.options.ca = service.certificate;
  onTestFinished(() => void (globalAgent.options.ca = ca));
  let isOn = true;
  /** Nothing leaves or reaches a computer that is off. */
  async function powered<T>(act: () => Promise<T>): Promise<T> {
    const answer = isOn ? await act() : null;
    if (!isOn) throw new Error('The power is off.');
    return answer!;
  }

  let site: SiteWindowOptions | null = null;
  let cookie = '';
  const identity = {
    userAgent: 'test',
    cookies: async () => (cookie ? [{ name: 'session', value: cookie }] : []),
  };
  const signInAgain = async () => void (cookie = await signIn(service.settings, service.certificate));
  async function openSiteWindow(options: SiteWindowOptions): Promise<SiteWindow> {
    site = options;
    if (!cookie) await signInAgain();
    const window: Partial<SiteWindow> = {
      url: () => options.url,
      run: (script) => powered(() => onPage(options.url, script)),
      show: () => undefined,
      async close() {
        if (site) options.onClosed();
        site = null;
      },
      forgetSignIn: () => void (cookie = ''),
      load: () => void setImmediate(options.onLoad),
      request: (url, how) =>
        powered(async () => {
          const answer = await requestAs(url, how, identity);
          return { ...answer, body: whileOn(answer.body, () => isOn) };
        }),
    };
    return window as SiteWindow;
  }

  /** The page of the export, as the sign-in shows it. */
  async function onPage(url: string, script: string): Promise<unknown> {
    const { body } = await requestAs(url, {}, identity);
    const settings = { enableJavaScriptEvaluation: true, suppressInsecureJavaScriptEnvironmentWarning: true };
    const page = new Window({ url, settings });
    page.document.body.innerHTML = await text(body);
    page.document.addEventListener('click', ({ target }) => {
      click(Number((target as unknown as HTMLElement).dataset['part']) + 1);
    });
    return page.eval(script);
  }

  /** Clicks what they are asked for. */
  const parent = { isThere: Boolean(byHand) };
  /** A part whose "Download" only leads to an error of the storage. */
  const dead = { part: 0 };
  const events: unknown[] = [];
  const computer = await archiveOf(relay, phone, {
    dir,
    openSiteWindow,
    settings: { ...defaultSettings, ...service.settings },
    emit(channel, payload) {
      if (!isOn) return false;
      events.push(payload);
      const asked = payload as SnapWindowEvent;
      const isAsked = channel === 'snap:window' && asked.type === 'needs-click' && 'part' in asked;
      if (isAsked && parent.isThere) click(asked.part!);
      return true;
    },
    line: powered,
    read: () => ({ ok: true, text: 'Beach day', fast: false }),
    env: { ...QUICK, ...(byHand && { KINHAVEN_SNAP_AUTOPRESS: '0' }), ...env },
    realFree: free,
  });
  const { channels } = computer;

  /** As a press of the part's "Download". */
  function click(part: number): void {
    setImmediate(() => {
      const url = service.link(part);
      if (part === dead.part) return site?.onTopResponse(url, 404);
      const name = decodeURIComponent(new URL(url).pathname.split('/').at(-1)!);
      if (isOn)
        site?.onDownload({
          url,
          chain: [downloadOf(service.settings, part), url],
          name,
          mime: 'application/zip',
          total: 0,
        });
    });
  }

  const status = async () => {
    const answer = await channels['snap:run-status']({});
    if (!answer.ok || !('runs' in answer)) throw new Error(JSON.stringify(answer));
    return answer.runs[0]!;
  };
  return {
    ...computer,
    parent,
    dead,
    events,
    click,
    signInAgain,
    status,
    openWindow: () => channels['snap:window-open']({}),
    /** Answers the folder as it was in that moment. */
    switchOff(): string {
      isOn = false;
      const left = mkdtempSync(join(tmpdir(), 'kh-stream-'));
      onTestFinished(() => rmSync(left, { recursive: true, force: true, maxRetries: 5 }));
      cpSync(computer.dir, left, { recursive: true });
      void status().then(({ runId }) => channels['snap:run-pause']({ runId }));
      return left;
    },
    /** Waits until the run rests in one of these states. */
    async until(...states: SnapSummary['state'][]): Promise<SnapSummary> {
      await expect
        .poll(async () => (await status()).state, { timeout: 50_000, interval: 20 })
        .toBeOneOf(states);
      return status();
    },
    /** What runs hold on the disk beside their journals. */
    held: () => bytesIn(join(computer.dataDir, 'snap-run', 'work')),
  };
}

async function* whileOn(body: AsyncIterable<Uint8Array>, isOn: () => boolean): AsyncGenerator<Uint8Array> {
  for await (const chunk of body) {
    if (!isOn()) throw new Error('The power is off.');
    yield chunk;
  }
}

function bytesIn(folder: string): number {
  let sum = 0;
  try {
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      const path = join(folder, entry.name);
      sum += entry.isDirectory() ? bytesIn(path) : statSync(path).size;
    }
  } catch {
    // It went meanwhile.
  }
  return sum;
}

/** What the family's phones find of each memory, however often they were told of it: as text, to be compared. */
export async function arrived(phone: Phone): Promise<string[]> {
  const { items } = await phone.pull();
  const ids = new Map<string, unknown>();
  const found = new Map<string, Omit<TestMemory, 'photo'> & { photo: Buffer }>();
  for (const { id, snapId, ts, ov } of items.filter(({ imp }) => imp === 'snapchat')) {
    const memory = String(snapId);
    if (ids.has(memory) && ids.get(memory) !== id) throw new Error(`${memory} has two moments.`);
    ids.set(memory, id);
    const media = async (key: string) => (await phone.getMedia(key)).bytes;
    const photo = await media(String(id));
    const overlay = ov ? await media(`${String(id)}-ov`) : null;
    found.set(memory, { snapId: memory, ts: String(ts), photo, overlay });
  }
  return digest(found.values());
}

export function digest(memories: Iterable<TestMemory>): string[] {
  const sum = (bytes: Buffer | null) => bytes && createHash('sha1').update(bytes).digest('hex').slice(0, 12);
  return [...memories]
    .map(({ snapId, ts, photo, overlay }) => [snapId, ts, sum(photo), sum(overlay)].join(' '))
    .toSorted();
}
