// Opens the download of a part where an earlier one ended: in the middle of a memory whose beginning lies in the tail, else at
// the header of the first entry that is still needed, else at its first byte. A link that has expired is asked for again once,
// through the page of the export that it came from.

import type { Passing } from '../tools/pass-tools';
import { linkLifetime } from '../tools/link-lifetime';
import { _srMapOf } from '../tools/live-state';
import { _srHostOf, _srIsSnapHost } from '../tools/links';
import type { SnapRun, StreamPart } from '../tools/records';
import { StreamError } from '../tools/stream-error';
import type { TailOnDisk } from '../tools/tails';
import { SR_PK_LOCAL } from '../tools/tuning';
import type { PartAnswer, PartOptions } from '../window/part-request';
import { _srGB, _srHdr } from '../tools/words';
import { codeOf } from './files';
import { inTime } from './meter';
import { _srOpenBody } from './open-body';
import { called } from './pass-state';
import { mayPass, UNREACHABLE } from './resting';
import type { ResumePoint } from './resume-point';
import type { TailFiles } from './tail-files';

export interface OpenPart {
  answer: PartAnswer;
  body: AsyncGenerator<Uint8Array, void>;
  /** The offset in the part at which the reading begins. */
  from: number;
  /** Holds the bytes from there up to where the network goes on. */
  tail: TailOnDisk | null;
}

export interface OpenOptions {
  passing: Passing;
  run: SnapRun;
  tails: Pick<TailFiles, 'tailFor' | 'dropTail'>;
  startOf: ResumePoint['startOf'];
  signal: AbortSignal;
  isStopped: () => boolean;
}

/** Why a link brings no part; `answer` is what it brought instead. */
interface Refused {
  exp: string;
  answer?: PartAnswer;
}

/** Not those of the network. */
const OWN_FAILURES = new Set(['SR_STOPPED', 'NO_SESSION', 'BAD_URL']);

/** `viaHop`: the link is gone, and is asked for again right away. Answers why nothing could be opened. */
export async function openPart(
  options: OpenOptions,
  part: StreamPart,
  viaHop: boolean,
  before: string,
): Promise<OpenPart | { exp: string }> {
  const { passing, run, isStopped } = options;
  const { _srLog, _srUrls, _srUrlAt, now } = passing;
  const opened: OpenPart | Refused = viaHop
    ? { exp: before }
    : await openLink(options, part).catch((error) => noAnswer(options, error));
  if (!('exp' in opened)) return opened;

  if (opened.answer) {
    opened.answer.abort();
    const clickedAt = _srUrlAt.get(run.runId)?.get(part.pt);
    const age = clickedAt === undefined ? '' : ` ${Math.round((now() - clickedAt) / 1000)} s after its click`;
    _srLog(`${called(part)}: link refused (${opened.exp}, HTTP ${opened.answer.status})${age}`);
  }
  // The link holds; it's the service that has to come round.
  if (!viaHop && mayPass(opened.exp)) return { exp: opened.exp };
  const fresh = isStopped() ? null : await refreshLink(options, part, viaHop);
  if (!fresh || 'exp' in fresh) {
    if (!fresh?.hasLink) _srUrls.get(run.runId)?.delete(part.pt);
    return { exp: fresh && mayPass(fresh.exp) ? fresh.exp : opened.exp };
  }
  if (!fresh.answer.finalUrl || options.startOf(part) === 0) return fresh;
  // The fresh link goes on where the old one ended. If it doesn't, the whole part is there already.
  const resumed = await openLink(options, part).catch((error) => noAnswer(options, error));
  const isRefused = 'exp' in resumed;
  (isRefused ? resumed : fresh).answer?.abort();
  return isRefused ? fresh : resumed;
}

function noAnswer({ isStopped }: OpenOptions, error: unknown): Refused {
  if (isStopped() || !isOfNetwork(error)) throw error;
  return { exp: UNREACHABLE };
}

function isOfNetwork(error: unknown): boolean {
  const { code } = error as NodeJS.ErrnoException;
  return code !== undefined && !OWN_FAILURES.has(code);
}

async function openLink(options: OpenOptions, part: StreamPart): Promise<OpenPart | Refused> {
  const { passing, tails, startOf } = options;
  const { _srLog } = passing;
  const start = startOf(part);
  const tail = tails.tailFor(part, start);
  if (tail) {
    const opened = await openAt(options, part, tail.end, tail.tot ?? part.total, false);
    if (typeof opened !== 'string') {
      if ('exp' in opened) return opened;
      if (opened.from === 0) {
        tails.dropTail(part);
        return opened;
      }
      _srLog(
        `${called(part)}: resumed at ${_srGB(tail.end)} inside the entry at ${_srGB(start)} (206; ${_srGB(tail.end - start)} from the tail on disk)`,
      );
      return { ...opened, from: start, tail };
    }
    _srLog(
      `${called(part)}: resume inside the entry at ${_srGB(tail.end)} refused (${opened}) — from its header instead`,
    );
    tails.dropTail(part);
  }
  if (start > 0) {
    const opened = await openAt(options, part, start, part.total, true);
    if (typeof opened !== 'string') {
      if (!('exp' in opened) && opened.from > 0) _srLog(`${called(part)}: resumed at ${_srGB(start)} (206)`);
      return opened;
    }
    _srLog(
      `${called(part)}: resume at ${_srGB(start)} refused (${opened}) — reading from 0, what was sent is skipped`,
    );
  }
  return openWhole(options, await fetchPart(options, part));
}

/** A text says why the answer is no continuation of the part from `at`. */
async function openAt(
  options: OpenOptions,
  part: StreamPart,
  at: number,
  size: number,
  isHeader: boolean,
): Promise<OpenPart | Refused | string> {
  const answer = await fetchPart(options, part, at);
  const { status } = answer;
  if (status === 200 || (status >= 400 && status !== 416)) {
    const opened = await openWhole(options, answer);
    if (!('exp' in opened))
      options.passing._srLog(
        `${called(part)}: Range ignored (200) — reading from 0, what was sent is skipped`,
      );
    return opened;
  }
  const range = contentRange(answer);
  const total = range?.total ?? size;
  let refusal: string | null = null;
  if (status !== 206) refusal = `HTTP ${status}`;
  else if (!range) refusal = 'content-range missing';
  else if (range.first !== at) refusal = `content-range starts at ${range.first}`;
  else if (size > 0 && total !== size) refusal = `a different object (${total} B, was ${size})`;
  const opened = refusal === null ? await bodyOf(options.passing, answer) : null;
  if (opened?.exp && !isHeader) return { exp: opened.exp, answer };
  if (opened?.exp) refusal = opened.exp;
  else if (isHeader && opened?.body && !SR_PK_LOCAL.every((byte, i) => opened.head4[i] === byte))
    refusal = 'not a local header';
  if (refusal === null) return { answer, body: opened!.body!, from: at, tail: null };
  answer.abort();
  return refusal;
}

async function openWhole({ passing }: OpenOptions, answer: PartAnswer): Promise<OpenPart | Refused> {
  const { exp, body } = await bodyOf(passing, answer);
  return exp === null ? { answer, body, from: 0, tail: null } : { exp, answer };
}

/** Asks the page of the export for a fresh link, as the click did. */
async function refreshLink(
  { passing, run, signal }: OpenOptions,
  part: StreamPart,
  isItsTurn: boolean,
): Promise<OpenPart | { exp: string; hasLink: boolean } | null> {
  const { settings, now, _srLog, _srChains, _srRefAt, _srUrls } = passing;
  const firstHop = _srChains.get(run.runId)?.get(part.pt)?.[0];
  if (!firstHop || !_srIsSnapHost(settings, firstHop)) return null;
  _srMapOf(_srRefAt, run.runId, () => new Map()).set(part.pt, now());
  const turn = isItsTurn ? 'its turn — ' : '';
  const say = (how: string) =>
    _srLog(`${called(part)}: ${turn}auto-refresh through ${_srHostOf(firstHop)}: ${how}`);
  try {
    const answer = await answerOf(passing, firstHop, { signal });
    const opened = await bodyOf(passing, answer);
    const { finalUrl } = answer;
    const keepLink = () => {
      if (finalUrl) _srMapOf(_srUrls, run.runId, () => new Map()).set(part.pt, finalUrl);
    };
    if (opened.exp !== null || opened.kind !== 'zip') {
      answer.abort();
      say(`failed (${opened.exp ?? 'not a zip (a sign-in page?)'})`);
      if (opened.exp === null) return null;
      // A fresh one, of a storage that is busy.
      const hasLink = Boolean(finalUrl) && !_srIsSnapHost(settings, finalUrl!) && mayPass(opened.exp);
      if (hasLink) keepLink();
      return { exp: opened.exp, hasLink };
    }
    keepLink();
    const life = finalUrl && linkLifetime(finalUrl, now());
    say(life ? `ok (fresh link lives ${life.lifeS ?? '?'} s)` : 'ok');
    return { answer, body: opened.body, from: 0, tail: null };
  } catch (error) {
    say(`failed (${codeOf(error)})`);
    return isOfNetwork(error) ? { exp: UNREACHABLE, hasLink: false } : null;
  }
}

function fetchPart({ passing, run, signal }: OpenOptions, part: StreamPart, range = 0): Promise<PartAnswer> {
  const link = passing._srUrls.get(run.runId)?.get(part.pt) ?? '';
  return answerOf(passing, link, { signal, range });
}

/** Nobody waits for a server that has fallen silent. */
function answerOf({ snapWindow, tuning }: Passing, link: string, how: PartOptions): Promise<PartAnswer> {
  return inTime(windowOf(snapWindow()).openPart(link, how), tuning.SR_STALL_MS);
}

function bodyOf({ tuning }: Passing, answer: PartAnswer): ReturnType<typeof _srOpenBody> {
  return inTime(_srOpenBody(answer), tuning.SR_STALL_MS);
}

export function windowOf<Window>(window: Window | null): Window {
  if (!window) throw new StreamError('NO_SESSION', 'the Snapchat window is gone');
  return window;
}

/** What part of the whole an answer says it is. */
export function contentRange({
  headers,
}: Pick<PartAnswer, 'headers'>): { first: number; total: number | null } | null {
  const [, first, total] =
    /^\s*bytes\s+(\d+)-\d+\/(\d+|\*)\s*$/i.exec(_srHdr(headers, 'content-range') ?? '') ?? [];
  return first === undefined ? null : { first: Number(first), total: total === '*' ? null : Number(total) };
}
