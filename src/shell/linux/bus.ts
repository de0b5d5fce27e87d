// A client for the desktop bus, on which a Linux desktop offers its tray, its notices and its file manager.

import { connect, type Socket } from 'node:net';
import { readValues, writeValues, type Variant } from './bus-values';

type Env = Readonly<Record<string, string | undefined>>;

export interface Bus {
  /** `call('org.example.Name', '/path', 'org.example.Interface.Member', 'su', 'text', 1)` */
  call(
    destination: string,
    path: string,
    member: string,
    signature?: string,
    ...values: unknown[]
  ): Promise<unknown[]>;
  /** Hears every signal of that interface, from whomever it comes. */
  listen(member: string, heard: (...values: unknown[]) => void): Promise<void>;
  /** Answers calls to `path`; a property is asked for anew each time. */
  serve(path: string, name: string, object: Served): void;
  readonly closed: Promise<void>;
  readonly close: () => void;
}

export interface Served {
  methods: Record<string, { answers?: string; run: (...values: never[]) => unknown[] | void }>;
  properties: () => Record<string, Variant>;
}

const BUS = 'org.freedesktop.DBus';
const PROPERTIES = `${BUS}.Properties`;
/** Starting the program that answers may take a while. */
const PATIENCE = 25_000;
/** Nothing that this app asks for is near as long. */
const LONGEST = 16 * 1024 * 1024;

/** The kinds of a message, and the fields of its head. */
const CALL = 1;
const ANSWER = 2;
const FAILURE = 3;
const SIGNAL = 4;
const fields = { path: 1, interface: 2, member: 3, reply: 5, destination: 6, sender: 7, signature: 8 };

interface Message {
  kind: number;
  serial: number;
  body: unknown[];
  path?: string;
  interface?: string;
  member?: string;
  reply?: number;
  sender?: string;
}

/** The bus of the person's own session, or at another address. */
export async function connectBus(address = sessionBus(process.env)): Promise<Bus> {
  const socket = await openSocket(address);
  const calls = new Map<number, { resolve: (body: unknown[]) => void; reject: (error: Error) => void }>();
  const listeners = new Map<string, ((...values: unknown[]) => void)[]>();
  const objects = new Map<string, Served>();
  let lastSerial = 0;

  function send(
    kind: number,
    head: [field: number, type: string, value: unknown][],
    types = '',
    values: unknown[] = [],
  ): number {
    const body = writeValues(types, values);
    const serial = ++lastSerial;
    const all = types ? [...head, [fields.signature, 'g', types] as const] : head;
    const start = writeValues('yyyyuua(yv)', [
      'l'.charCodeAt(0),
      kind,
      0,
      1,
      body.length,
      serial,
      all.map(([field, type, value]) => [field, [type, value]]),
    ]);
    socket.write(Buffer.concat([start, Buffer.alloc(-start.length & 7), body]));
    return serial;
  }

  const call: Bus['call'] = (destination, path, member, signature, ...values) =>
    new Promise((resolve, reject) => {
      if (socket.destroyed) return reject(new Error('The desktop bus is gone.'));
      const [at, name] = splitMember(member);
      const serial = send(
        CALL,
        [
          [fields.path, 'o', path],
          [fields.interface, 's', at],
          [fields.member, 's', name],
          [fields.destination, 's', destination],
        ],
        signature,
        values,
      );
      const timer = setTimeout(() => settle(serial, new Error(`${destination} doesn’t answer.`)), PATIENCE);
      timer.unref();
      calls.set(serial, {
        resolve: (body) => (clearTimeout(timer), resolve(body)),
        reject: (error) => (clearTimeout(timer), reject(error)),
      });
    });

  function settle(serial: number | undefined, outcome: unknown[] | Error): void {
    const waiting = calls.get(serial ?? 0);
    calls.delete(serial ?? 0);
    if (outcome instanceof Error) waiting?.reject(outcome);
    else waiting?.resolve(outcome);
  }

  function answer({ path = '', interface: at = '', member = '', body, sender = '', serial }: Message): void {
    const to: [number, string, unknown][] = [
      [fields.reply, 'u', serial],
      [fields.destination, 's', sender],
    ];
    const refuse = (text: string): void =>
      void send(FAILURE, [...to, [4, 's', `${BUS}.Error.Failed`]], 's', [text]);
    try {
      if (at === PROPERTIES) {
        const properties = objects.get(`${path} ${String(body[0])}`)?.properties() ?? {};
        if (member === 'GetAll') return void send(ANSWER, to, 'a{sv}', [properties]);
        const value = member === 'Get' ? properties[String(body[1])] : undefined;
        return value ? void send(ANSWER, to, 'v', [value]) : refuse('There is no such property.');
      }
      const method = objects.get(`${path} ${at}`)?.methods[member];
      if (!method) return refuse('There is no such method.');
      const answers = method.run(...(body as never[])) ?? [];
      send(ANSWER, to, method.answers, answers);
    } catch (error) {
      refuse((error as Error).message);
    }
  }

  const closed = new Promise<void>((resolve) => socket.on('close', () => resolve()));
  void closed.then(() =>
    [...calls.keys()].forEach((serial) => settle(serial, new Error('The desktop bus is gone.'))),
  );
  readMessages(socket, (message) => {
    if (message.kind === CALL) answer(message);
    else if (message.kind === ANSWER) settle(message.reply, message.body);
    else if (message.kind === FAILURE)
      settle(message.reply, new Error((message.body[0] as string | undefined) ?? 'It failed.'));
    else if (message.kind === SIGNAL)
      for (const heard of listeners.get(`${message.interface}.${message.member}`) ?? [])
        heard(...message.body);
  });

  await call(BUS, '/org/freedesktop/DBus', `${BUS}.Hello`);
  // By itself the bus doesn't keep the app running.
  socket.unref();
  return {
    call,
    async listen(member, heard) {
      listeners.set(member, [...(listeners.get(member) ?? []), heard]);
      const [at, name] = splitMember(member);
      const rule = `type='signal',interface='${at}',member='${name}'`;
      await call(BUS, '/org/freedesktop/DBus', `${BUS}.AddMatch`, 's', rule);
    },
    serve: (path, name, object) => void objects.set(`${path} ${name}`, object),
    closed,
    close: () => void socket.destroy(),
  };
}

/** One connection for everybody, made when it is first asked for and anew after the bus has gone. */
export function shareBus(): () => Promise<Bus> {
  let current: Promise<Bus> | null = null;
  const forget = (): void => void (current = null);
  return () => {
    if (!current) {
      current = connectBus();
      current.then((bus) => bus.closed.then(forget), forget);
    }
    return current;
  };
}

function splitMember(member: string): [at: string, name: string] {
  const dot = member.lastIndexOf('.');
  return [member.slice(0, dot), member.slice(dot + 1)];
}

/** Connects and shows who is asking: the bus takes the word of the kernel for it. */
async function openSocket(address: string): Promise<Socket> {
  const socket = connect(address);
  await new Promise<void>((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error('The desktop bus doesn’t answer.')), PATIENCE);
    socket.once('error', reject);
    socket.once('close', () => reject(new Error('The desktop bus refused this app.')));
    socket.once('connect', () => {
      const who = Buffer.from(String(process.getuid?.() ?? 0)).toString('hex');
      socket.write(`\0AUTH EXTERNAL ${who}\r\n`);
    });
    socket.once('data', (answer) => {
      clearTimeout(timer);
      if (!answer.toString().startsWith('OK ')) return void socket.destroy();
      socket.write('BEGIN\r\n');
      resolve();
    });
  }).catch((error: unknown) => {
    socket.destroy();
    throw error;
  });
  socket.on('error', () => undefined);
  return socket;
}

export const SYSTEM_BUS = '/var/run/dbus/system_bus_socket';

/** Where the environment says that it is. */
export function sessionBus({ DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR }: Env): string {
  for (const address of DBUS_SESSION_BUS_ADDRESS?.split(';') ?? []) {
    const [, kind, place] = /^unix:(?:.*,)?(path|abstract)=([^,]+)/.exec(address) ?? [];
    if (place) return (kind === 'abstract' ? '\0' : '') + decodeURIComponent(place);
  }
  if (XDG_RUNTIME_DIR) return `${XDG_RUNTIME_DIR}/bus`;
  throw new Error('This computer has no desktop bus.');
}

function readMessages(socket: Socket, take: (message: Message) => void): void {
  let waiting = Buffer.alloc(0);
  socket.on('data', (data) => {
    waiting = Buffer.concat([waiting, data]);
    while (waiting.length >= 16) {
      const head = 16 + waiting.readUInt32LE(12);
      const start = Math.ceil(head / 8) * 8;
      const end = start + waiting.readUInt32LE(4);
      if (end > LONGEST) return void socket.destroy();
      if (waiting.length < end) return;
      const message = waiting.subarray(0, end);
      waiting = waiting.subarray(end);
      try {
        take(readMessage(message, head, start));
      } catch (error) {
        console.error('A message of the desktop bus could not be read:', error);
      }
    }
  });
}

function readMessage(bytes: Buffer, head: number, start: number): Message {
  const [, kind, , , , serial, list] = readValues('yyyyuua(yv)', bytes.subarray(0, head)) as number[] &
    unknown[];
  const found = new Map(list as unknown as [number, unknown][]);
  const text = (field: number): string | undefined => found.get(field) as string | undefined;
  return {
    kind: kind!,
    serial: serial!,
    body: readValues(text(fields.signature) ?? '', bytes.subarray(start)),
    path: text(fields.path),
    interface: text(fields.interface),
    member: text(fields.member),
    reply: found.get(fields.reply) as number | undefined,
    sender: text(fields.sender),
  };
}
