// One socket to the relay that carries no data: it only wakes this computer when another device wrote. Without it sync is
// slower, never wrong, because the page asks by itself all the while.

import { createRequire } from 'node:module';
import type WebSocket from 'ws';
import type { Emit } from '../../shared/bridge/index';
import type { Binding } from './binding';
import type { LostAccess } from './lost-access';
import { _base, later, type Connecting } from './request';

export interface WakeSocket {
  /** Does nothing when this computer is in no account or has lost access, or when a socket is there. */
  readonly _openRelaySocket: () => void;
  /** Stays closed until it is opened again. */
  readonly _closeRelaySocket: () => void;
  /** Opens anew, with whatever token the vault holds a quarter of a second from now. */
  readonly _restartRelaySocket: () => void;
  readonly _relayWsState: () => 'idle' | 'connecting' | 'open';
}

export interface WakeSocketOptions extends Connecting {
  binding: Binding;
  access: LostAccess;
  version: string;
  emit: Emit;
  now: () => number;
  print: (text: string) => void;
  random?: () => number;
}

/** Only who is in an account needs it, and nobody before the window is open. */
const load = createRequire(import.meta.url);

const WS_PING_MS = 30_000;
/** About two pings without an answer. */
const WS_DEAD_MS = 75_000;
const FIRST_WAIT = 1_000;
const LONGEST_WAIT = 30_000;
const RESTART_WAIT = 250;
const HANDSHAKE = 15_000;
const MESSAGE_MAX = 1024 * 1024;

export function createWakeSocket(options: WakeSocketOptions): WakeSocket {
  const { binding, access, version, emit, now, print, ca, after = later, random = Math.random } = options;
  let current: WebSocket | null = null;
  let state: 'idle' | 'connecting' | 'open' = 'idle';
  let backoff = FIRST_WAIT;
  let isShut = false;
  let lastReceived = 0;
  let told: boolean | null = null;
  let cancelOpening: (() => void) | null = null;
  let cancelPing: (() => void) | null = null;

  function _openRelaySocket(): void {
    if (state !== 'idle' || access._authLost()) return;
    const link = binding.link();
    if (!link) {
      // A keystore that waits for a parent's password gives the token later.
      if (binding._syncMeta().relayUrl) _scheduleRelayWsReconnect();
      return;
    }
    isShut = false;
    state = 'connecting';
    try {
      current = connect(_relayWsUrl(link.url), link.token);
    } catch (error) {
      print(`[ws] can't start: ${(error as Error).message}`);
      state = 'idle';
      _scheduleRelayWsReconnect();
    }
  }

  function connect(url: string, token: string): WebSocket {
    const Socket = load('ws') as typeof WebSocket;
    const socket = new Socket(url, {
      headers: {
        authorization: `Bearer ${token}`,
        'x-device-id': binding._deviceId(),
        'x-app-version': version,
      },
      handshakeTimeout: HANDSHAKE,
      perMessageDeflate: false,
      maxPayload: MESSAGE_MAX,
      ...(ca && { ca }),
    });
    // A socket that has been replaced must change nothing any more.
    const whileCurrent =
      <Args extends unknown[]>(act: (...args: Args) => void) =>
      (...args: Args) => {
        if (socket === current) act(...args);
      };
    socket.on('open', whileCurrent(opened));
    socket.on('message', whileCurrent(received));
    let isRefused = false;
    socket.on(
      'error',
      whileCurrent((error) => isRefused || print(`[ws] ${error.message}`)),
    );
    socket.on('close', whileCurrent(closed));
    socket.on('unexpected-response', (_request, { statusCode }) => {
      isRefused = true;
      whileCurrent(refused)(statusCode);
      socket.terminate();
    });
    return socket;
  }

  function opened(): void {
    state = 'open';
    backoff = FIRST_WAIT;
    lastReceived = now();
    cancelPing?.();
    cancelPing = after(WS_PING_MS, ping);
    _notifyWsState();
    // Catches up on what was missed meanwhile.
    _pokeRenderer();
  }

  function ping(): void {
    const silence = now() - lastReceived;
    // Looked at before the send, which succeeds on a connection whose other end is gone.
    if (silence > WS_DEAD_MS) {
      print(`[ws] no reply for ${Math.round(silence / 1000)} s: the connection is dead`);
      // A closing handshake would wait for the very peer that doesn't answer.
      return current?.terminate();
    }
    current?.send('ping', () => undefined);
    cancelPing = after(WS_PING_MS, ping);
  }

  function received(data: WebSocket.RawData): void {
    lastReceived = now();
    if (isPoke(String(data as Buffer))) _pokeRenderer();
  }

  function refused(status = 0): void {
    const why =
      status === 401 ? ': this computer’s access was removed, or the family’s access was changed' : '';
    print(`[ws] refused with ${status}${why}`);
    if (status === 401) access._noteRelayAuth(401);
  }

  function closed(): void {
    cancelPing?.();
    current = null;
    state = 'idle';
    _notifyWsState();
    _scheduleRelayWsReconnect();
  }

  function _scheduleRelayWsReconnect(): void {
    if (isShut || cancelOpening || access._authLost()) return;
    openAfter(Math.min(backoff, LONGEST_WAIT) + Math.floor(random() * 1_000));
    backoff = Math.min(backoff * 2, LONGEST_WAIT);
  }

  function openAfter(ms: number): void {
    cancelOpening = after(ms, () => {
      cancelOpening = null;
      _openRelaySocket();
    });
  }

  function _closeRelaySocket(): void {
    isShut = true;
    cancelOpening?.();
    cancelOpening = null;
    cancelPing?.();
    state = 'idle';
    backoff = FIRST_WAIT;
    const socket = current;
    current = null;
    socket?.close();
    _notifyWsState();
  }

  function _notifyWsState(): void {
    const live = state === 'open';
    if (live === told) return;
    told = live;
    emit('relay:ws', { live });
  }

  function _pokeRenderer(): void {
    emit('relay:poke');
  }

  return {
    _openRelaySocket,
    _closeRelaySocket,
    _restartRelaySocket() {
      _closeRelaySocket();
      isShut = false;
      openAfter(RESTART_WAIT);
    },
    _relayWsState: () => state,
  };
}

export function _relayWsUrl(relayUrl: string): string {
  return `${_base(relayUrl).replace(/^http/, 'ws')}/v1/ws`;
}

/** Anything else, the answers to pings among it, only proves that the relay is there. */
function isPoke(text: string): boolean {
  try {
    return (JSON.parse(text) as { type?: unknown } | null)?.type === 'poke';
  } catch {
    return false;
  }
}
