// The wake sockets: they carry no data, only tell a device that another one wrote.
import type { IncomingMessage, Server } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import { granted } from './accounts';
import type { Account, Grant, Store } from './state';
import type { Effect } from './switches';

export interface Sockets {
  poke: (account: Account, writer: string) => void;
  /** Closes the sockets whose tokens no longer work. */
  hangUp: () => void;
  /** Breaks every connection as a lost network does. */
  drop: () => void;
  /** Silent sockets stay open but answer nothing and tell nothing. */
  silent: boolean;
  count(account: Account): number;
  close(): void;
}

interface Connection {
  socket: WebSocket;
  grant: Grant;
  device: string;
}

export function openSockets(
  server: Server,
  store: Store,
  /** Notes the upgrade and answers what a test wants to happen instead. */
  meet: (request: IncomingMessage) => Effect | undefined,
): Sockets {
  const upgrades = new WebSocketServer({ noServer: true, maxPayload: 1024 });
  const connections = new Set<Connection>();
  const streams = new Set<Duplex>();

  server.on('upgrade', (request: IncomingMessage, stream: Duplex, head: Buffer) => {
    streams.add(stream);
    stream.on('close', () => streams.delete(stream));
    stream.on('error', () => stream.destroy());
    const effect = meet(request);
    const grant = granted(store.state, request.headers.authorization);
    const status =
      effect && 'status' in effect
        ? effect.status
        : request.url !== '/v1/ws'
          ? 404
          : !grant || grant.dead
            ? 401
            : !request.headers['x-device-id'] || !request.headers['x-app-version']
              ? 400
              : null;
    if (status !== null) return refuseUpgrade(stream, status);
    if (effect && !('delay' in effect)) return stream.destroy();
    const accept = () =>
      upgrades.handleUpgrade(request, stream, head, (socket) =>
        welcome({ socket, grant: grant!, device: String(request.headers['x-device-id']) }),
      );
    if (!effect) accept();
    else if (Number.isFinite(effect.delay)) setTimeout(accept, effect.delay);
  });

  function welcome(connection: Connection): void {
    const { socket } = connection;
    connections.add(connection);
    socket.on('close', () => connections.delete(connection));
    socket.on('error', () => socket.terminate());
    socket.on('message', (data: Buffer) => {
      if (data.toString() === 'ping' && !sockets.silent) socket.send('pong');
    });
    if (!sockets.silent) socket.send('{"type":"hello"}');
  }

  const sockets: Sockets = {
    silent: false,
    poke(account, writer) {
      if (sockets.silent) return;
      for (const { socket, grant, device } of connections)
        if (grant.account === account.id && device !== writer) socket.send('{"type":"poke"}');
    },
    hangUp() {
      for (const { socket, grant } of connections) if (grant.dead) socket.close(1008);
    },
    drop() {
      for (const { socket } of connections) socket.terminate();
    },
    count: (account) => [...connections].filter(({ grant }) => grant.account === account.id).length,
    close() {
      for (const stream of streams) stream.destroy();
      upgrades.close();
    },
  };
  return sockets;
}

function refuseUpgrade(stream: Duplex, status: number): void {
  const answer = `HTTP/1.1 ${status} Refused\r\nconnection: close\r\ncontent-length: 0\r\n\r\n`;
  stream.end(answer, () => stream.destroy());
}
