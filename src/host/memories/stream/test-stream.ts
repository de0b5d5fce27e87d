// A run whose parts come from the stand-in of the service and go to a local relay, with somebody who clicks each part that is
// asked for. The whole computer can be switched off at any moment, and another goes on with its folder.

import { createHash } from 'node:crypto';
import { cpSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { globalAgent } from 'node:https';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { onTestFinished } from 'vitest';
import { createFamily } from '../../../../tools/phone';
import type { MemoriesService } from '../../../../tools/memories-service/server';
import type { LocalRelay } from '../../../../tools/relay/server';
import { defaultSettings } from '../../../shared/settings';
import { requestAs } from '../../../shell/browser/site-request';
import type { MediaContext } from '../../relay/media/context';
import { mediaComputer } from '../../relay/media/test-media';
import { _srNamespace } from '../content-id';
import { newRunId } from '../journal';
import type { Passing, PauseReason } from '../passing';
import { isStreamPart, type SnapRun } from '../records';
import { aPart, aWindow, aWindowRun, testEngine } from '../testing';
import { openPart } from '../window/part-request';
import { _srHeadOf } from './part-queue';
import { streamPass } from './stream-pass';

export interface StreamSceneOptions {
  service: MemoriesService;
  relay: LocalRelay;
  /** How many parts the export has. */
  parts: number;
  env?: Record<string, string>;
}

/** Waits of hours take milliseconds. */
const QUICK = {
  KINHAVEN_SNAP_COOL_MS: '20',
  KINHAVEN_SNAP_BACKOFF_MS: '1',
  KINHAVEN_SNAP_STALL_MS: '400',
  KINHAVEN_SNAP_KEEPALIVE_MS: '20',
};

export async function streamScene({ service, relay, parts, env = {} }: StreamSceneOptions) {
  const { ca } = globalAgent.options;
  globalAgent.options.ca = service.certificate;
  const phone = await createFamily(relay);
  const computer = await mediaComputer(relay, phone);
  const ctx = { ...computer._archiveRelayCtx(), route: '/v1/push' } as const;
  const root = mkdtempSync(join(tmpdir(), 'kh-stream-'));
  onTestFinished(() => {
    globalAgent.options.ca = ca;
    rmSync(root, { recursive: true, force: true });
  });
  let starts = 0;
  const identity = { userAgent: 'test', cookies: async () => [] };
  const runId = newRunId(Date.now());

  /** The app, started on what an earlier one has left. */
  function start(before?: { dataDir: string }, free: () => number | null = () => null) {
    const dataDir = join(root, `start-${starts++}`);
    if (before) cpSync(before.dataDir, dataDir, { recursive: true });
    else mkdirSync(dataDir);
    /** Nothing that a computer has begun goes on when it's off. */
    const power = { isOn: true };
    const whileOn = <T>(act: Promise<T>) =>
      new Promise<T>((resolve, reject) => {
        act.then(
          (value) => power.isOn && resolve(value),
          (error: Error) => power.isOn && reject(error),
        );
      });
    const engine = testEngine({
      dataDir,
      now: Date.now,
      env: { ...QUICK, ...env },
      realFree: free,
      settings: { ...defaultSettings, ...service.settings },
      snapWindow: () =>
        aWindow({
          openPart: (url, how) =>
            whileOn(openPart({ request: (to, asked) => requestAs(to, asked, identity) }, url, how)),
        }),
    });
    const ask: MediaContext['ask'] = (call, asking) =>
      power.isOn ? whileOn(ctx.ask(call, asking)) : new Promise(() => undefined);
    const run = engine._srLoad(runId) ?? newRun();
    /** A part was clicked while no pass was under way. */
    let isKicked = false;
    const pause: { request: PauseReason | null } = { request: null };

    function newRun(): SnapRun {
      const fresh = aWindowRun({
        runId,
        parts: Array.from({ length: parts }, (_, pt) =>
          aPart(pt, { st: 'needs-click', reason: 'not-yet', clicks: 0 }),
        ),
      });
      engine._srBegin(fresh);
      return fresh;
    }

    /** As a press of its "Download". */
    function click(pt: number): void {
      const links = engine._srUrls.get(runId) ?? new Map<number, string>();
      engine._srUrls.set(runId, links.set(pt, service.link(pt + 1)));
      const part = run.parts[pt]!;
      if (isStreamPart(part))
        engine._srWrite(run, { pt, pp: { st: 'queued', reason: null, clicks: part.clicks + 1 } });
      const hooks = engine._srHooks.get(runId);
      if (hooks) hooks.wakeProducer();
      else isKicked = true;
    }

    const passing: Passing = {
      ...engine,
      _srProgress(of) {
        const head = power.isOn ? _srHeadOf(engine, of) : null;
        if (head?.ask) void setImmediate().then(() => _srHeadOf(engine, of)?.ask && click(head.pt));
      },
      _snapWinEmit: () => undefined,
      ctx: { ...ctx, ask },
      namespace: _srNamespace(ctx.key),
      retryHeld: false,
      pauseRequest: () => pause.request,
      archive: { ...computer.archive, _makeVideoPoster: async () => null },
      _srOcr: async () => ({ ok: true, text: 'Hello', fast: false }),
    };
    return {
      dataDir,
      engine,
      run,
      passing,
      pause,
      click,
      switchOff: () => void (power.isOn = false),
      /** One pass after the other, as long as somebody clicks. */
      async bring(more: Partial<Passing> = {}): Promise<SnapRun> {
        do {
          isKicked = false;
          await streamPass(run, { ...passing, ...more });
          passing._srProgress(run);
          await setImmediate();
        } while (isKicked && run.state !== 'done');
        return run;
      },
    };
  }

  /** What the family's phones find of each memory, however often they were told of it. */
  async function arrived(): Promise<Map<string, Arrived>> {
    const found = new Map<string, Arrived>();
    const { items } = await phone.pull();
    for (const { id, snapId, ts, text, ov } of items.filter(({ imp }) => imp === 'snapchat')) {
      const media = async (key: string) => (await phone.getMedia(key)).bytes;
      const before = found.get(String(snapId));
      if (before && before.id !== id) throw new Error(`${String(snapId)} has two moments.`);
      found.set(String(snapId), {
        id: String(id),
        ts: String(ts),
        text: String(text),
        photo: await media(String(id)),
        overlay: ov ? await media(`${String(id)}-ov`) : null,
      });
    }
    return found;
  }

  return { phone, start, arrived, account: () => relay.account(phone.account) };
}

interface Arrived {
  id: string;
  ts: string;
  text: string;
  photo: Buffer;
  overlay: Buffer | null;
}

/** What must have arrived, in the same form: photos and overlays by their checksums. */
export function digest(
  memories: Iterable<{ snapId: string; ts: string; photo: Buffer; overlay: Buffer | null }>,
) {
  const sum = (bytes: Buffer | null) => bytes && createHash('sha1').update(bytes).digest('hex');
  return [...memories]
    .map(({ snapId, ts, photo, overlay }) => [snapId, ts, sum(photo), sum(overlay)].join(' '))
    .toSorted();
}
