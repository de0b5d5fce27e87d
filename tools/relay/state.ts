// What the local relay remembers, and where: in memory, or in a folder so that a demo family outlives the run.
import { createHash, randomBytes } from 'node:crypto';
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

export type Role = 'admin' | 'coparent' | 'archive';

/** Bytes that were sent to the relay; they lie apart from the records that name them. */
export interface Body {
  name: string;
  bytes: number;
}

export interface State {
  accounts: Map<string, Account>;
  /** By the SHA-256 of the token. A dead grant is kept: the relay tells its holder why it no longer works. */
  grants: Map<string, Grant>;
  invites: Map<string, Invite>;
}

export interface Grant {
  account: string;
  role: Role;
  dead: boolean;
}

export interface Invite {
  account: string;
  kind: 'coparent' | 'cpdevice' | 'archive';
  wrapped: string;
  salt: string;
  kdf: string;
  expiresAt: number;
  reads: number;
}

export interface Account {
  id: string;
  email: string | null;
  bounced: boolean;
  /** Since when a co-parent holds the family's one co-parent place. */
  seatTakenAt: number | null;
  /** The phone that holds the family's authority: then no other device writes the snapshot or the state. */
  hub: string | null;
  devices: Map<string, Device>;
  members: Map<string, Member>;
  blobs: Map<string, Blob>;
  snapshot: Document | null;
  state: Document | null;
  media: Map<string, MediaObject>;
  /** After the ratchet an object without a stamp is closed to the co-parent. */
  ratchetedAt: number | null;
  /** How far back each computer holds what the phones published. */
  drained: Map<string, number>;
  /** Bytes of all media, and how many the account may hold. */
  used: number;
  cap: number;
  reservations: Map<string, Reservation>;
  mail: Map<string, Mail>;
  allow: string[];
  turnedAway: Map<string, TurnedAway>;
  /** Addresses that the family doesn't want to be asked about again. */
  ignored?: string[];
  sent: SentMail[];
  scheduled: Map<string, SentMail>;
  pages: Map<string, Page>;
  reports: { app: string; summary: string; log: string }[];
}

/** What the relay saw of a device, whether or not its token still works. */
export interface Device {
  at: number;
  lastPush: number | null;
  deniedAt: number | null;
  role: Role;
  v: string | null;
}

/** A device that drains the mailbox. */
export interface Member {
  kind: 'phone' | 'desktop';
  role: Role;
  joinedAt: number;
  rejoinedAt: number | null;
  seenAt: number;
  /** Nothing is kept for it: it was away for too long (`stale`) or lost its access. */
  away: boolean;
  stale: boolean;
  seedDue: { at: number } | null;
}

export interface Blob {
  body: Body;
  /** Absent on a blob from before roles existed. */
  role: Role | undefined;
  from: string;
  private: boolean;
  at: number;
  waiting: Set<string>;
}

export interface Document {
  body: Body;
  tag: string;
  at: number;
}

export interface MediaObject {
  /** Null until the first manifest landed: such an object is not listed. */
  manifest: Manifest | null;
  chunks: Chunk[];
  /** Chunks of an upload under way; the manifest puts them in force. */
  arriving: Map<number, Chunk>;
  vis: 'private' | 'shared' | null;
  role: Role;
  origin: 'phone' | 'desktop' | 'import';
  createdAt: number;
}

/** A sealed piece of a photo or clip, in the compact form or in the older one. */
export interface Chunk extends Body {
  compact: boolean;
}

export interface Manifest {
  n: number;
  mime: string;
  size?: number;
  updatedAt: number;
  enc?: 'm1';
}

export interface Reservation {
  runId: string;
  /** What is left of the reserved bytes. */
  bytes: number;
  expiresAt: number;
}

export interface Mail {
  from: string;
  subject: string;
  receivedAt: number;
  text: string;
  html: string;
  attachments: Map<string, { name: string; type: string; body: Body }>;
  messageId: string;
  isReply: boolean;
  deleted: boolean;
}

export interface TurnedAway {
  name: string;
  from: string;
  subject: string;
  n: number;
  last: number;
}

/** A mail that the family had sent; the local relay only keeps it to look at. */
export interface SentMail {
  subject: string;
  html: string;
  text: string;
  fromName: string;
  attachments: { filename: string; content: string; contentId?: string }[];
  to: string[];
  at: number;
}

export interface Page {
  html: string;
  title: string;
  photo: Body | null;
  createdAt: number;
}

export interface Store {
  state: State;
  put(bytes: Uint8Array): Promise<Body>;
  get: (body: Body) => Promise<Buffer>;
  drop(...bodies: (Body | null | undefined)[]): Promise<void>;
  /** Says that the records changed; a folder gets them a moment later. */
  changed(): void;
  close(): Promise<void>;
}

const SAVE_AFTER_MS = 200;

export async function openStore(dir?: string): Promise<Store> {
  return dir ? inFolder(dir) : inMemory();
}

export function newId(bytes = 16): string {
  return randomBytes(bytes).toString('hex');
}

export function hashOf(token: string): string {
  return createHash('sha256').update(token).digest('hex');
}

function inMemory(): Store {
  const bodies = new Map<string, Buffer>();
  return {
    state: { accounts: new Map(), grants: new Map(), invites: new Map() },
    async put(bytes) {
      const name = newId();
      bodies.set(name, Buffer.from(bytes));
      return { name, bytes: bytes.length };
    },
    async get(body) {
      const bytes = bodies.get(body.name);
      if (!bytes) throw new Error('These bytes are no longer kept.');
      return bytes;
    },
    async drop(...gone) {
      for (const body of gone) if (body) bodies.delete(body.name);
    },
    changed() {},
    async close() {},
  };
}

async function inFolder(dir: string): Promise<Store> {
  const records = join(dir, 'relay.json');
  const place = (body: Body) => join(dir, 'bodies', body.name);
  await mkdir(join(dir, 'bodies'), { recursive: true });
  const text = await readFile(records, 'utf8').catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return null;
    throw error;
  });
  const state = text ? (JSON.parse(text, revive) as State) : inMemory().state;
  let timer: NodeJS.Timeout | undefined;
  let closed = false;
  let saving = Promise.resolve();
  const save = () => {
    clearTimeout(timer);
    timer = undefined;
    saving = saving
      .catch(() => undefined)
      .then(async () => {
        await writeFile(`${records}.new`, JSON.stringify(state, replace));
        await rename(`${records}.new`, records);
      });
    return saving;
  };
  return {
    state,
    async put(bytes) {
      const body = { name: newId(), bytes: bytes.length };
      await writeFile(place(body), bytes);
      return body;
    },
    get: (body) => readFile(place(body)),
    async drop(...gone) {
      for (const body of gone) if (body) await rm(place(body), { force: true });
    },
    changed() {
      if (!closed) timer ??= setTimeout(() => void save().catch(console.error), SAVE_AFTER_MS);
    },
    close() {
      closed = true;
      return save();
    },
  };
}

// JSON has neither maps nor sets; both travel as a record with one telling key.
function replace(_key: string, value: unknown): unknown {
  if (value instanceof Map) return { $map: [...value] };
  if (value instanceof Set) return { $set: [...value] };
  return value;
}

function revive(_key: string, value: unknown): unknown {
  if (value === null || typeof value !== 'object') return value;
  if ('$map' in value) return new Map(value.$map as [string, unknown][]);
  if ('$set' in value) return new Set(value.$set as unknown[]);
  return value;
}
