// A `kinhaven` for tests, made from the same table as the real one. A test names the answers that it needs; a call
// that nobody expected fails the test, also when the page swallows the refusal.

import { expect, onTestFinished } from 'vitest';
import {
  type areas,
  createKinhaven,
  type EventChannel,
  type Kinhaven,
  type top,
} from '../../shared/bridge/index';
import type { Handlers } from '../../shared/bridge/table';
import { defaultSettings, type Settings } from '../../shared/settings';

type Together<Union> = (Union extends unknown ? (each: Union) => void : never) extends (
  all: infer All,
) => void
  ? All
  : never;

type Areas = (typeof areas)[keyof typeof areas] | typeof top;
type HandlersOfEach<Each> = Each extends unknown ? Handlers<Each> : never;

/** By channel: `{ 'storage:get': (key) => records[key] ?? null }`. */
export type Answers = Partial<Together<HandlersOfEach<Areas>>>;

export interface FakeBridge {
  readonly kinhaven: Kinhaven;
  /** What the page asked, in order. */
  readonly calls: { channel: string; args: unknown[] }[];
  /** Sends an event of the host to the page. */
  emit(channel: EventChannel, payload?: unknown): void;
}

/** Once a form has taken in a file, or a moment arrives, these may be asked at any time. */
const ALWAYS: Answers = {
  'media:purge-deleted': () => ({ ok: true, removed: [], kept: [] }),
  'media:former-files': () => [],
  'carried:all': () => [],
};

/** Puts a `kinhaven` on the page for the running test (or, from a `beforeEach`, for each). */
export function fakeBridge(
  answers: Answers = {},
  values: { platform?: string; version?: string; settings?: Partial<Settings> } = {},
): FakeBridge {
  const calls: FakeBridge['calls'] = [];
  const unexpected: string[] = [];
  const listeners = new Map<string, (payload: unknown) => void>();
  const kinhaven = createKinhaven(
    {
      async request(channel, args) {
        calls.push({ channel, args });
        const answer = (
          { ...ALWAYS, ...answers } as Record<string, ((...args: unknown[]) => unknown) | undefined>
        )[channel];
        if (answer) return answer(...args);
        unexpected.push(channel);
        throw new Error(`The test has no answer for ${channel}`);
      },
      listen: (channel, listener) => void listeners.set(channel, listener),
    },
    { platform: values.platform ?? 'linux', version: values.version ?? '1.0.0' },
  );
  Object.assign(globalThis, { kinhaven, kinhavenSettings: { ...defaultSettings, ...values.settings } });
  onTestFinished(() => expect(unexpected, 'calls without an answer').toEqual([]));
  return { kinhaven, calls, emit: (channel, payload) => listeners.get(channel)?.(payload) };
}
