// A scripted phone: it creates or joins a family on the local relay and does there what the phone app does. It knows
// the wire forms only, and none of the app's own code, so what both understand is really what they send each other.
//
//   const phone = await createFamily(relay, { children: [{ id: 'k1', name: 'Anna', dob: '2019-03-02' }] });
//   await phone.addMoment({ text: 'First steps' }, { photo: jpeg });
//   const { inviteId, accessCode } = await phone.invite('coparent', sharedFolders);
import { randomBytes, randomUUID } from 'node:crypto';
import {
  newAccessCode,
  seal,
  sealChunk,
  unseal,
  unsealChunk,
  unwrapInvite,
  wrapInvite,
  type ChunkForm,
  type WrappedInvite,
} from './phone-crypto';
import { trustingFetch } from './relay/trust';

export interface RelayAddress {
  url: string;
  certificate: string;
}

export interface Child {
  id: string;
  name: string;
  dob?: string;
}

export interface PhoneOptions {
  /** Begins with `phone-`; any other makes this a scripted computer. */
  deviceId?: string;
  children?: Child[];
  now?: () => number;
}

/** What an invite or a pairing code hands over. */
export interface Grant {
  v: 1;
  url: string;
  account: string;
  token: string;
  /** The family key in base64. */
  key: string;
  kids: Child[];
  access?: unknown;
}

export interface SharedFolder {
  id: string;
  name: string;
  icon: string;
  type: string;
}

export interface NewInvite {
  inviteId: string;
  accessCode: string;
  joinUrl: string;
  expiresAt: number;
}

export type Item = Record<string, unknown>;

export interface Delivery {
  /** What other devices sent, in order, each stamped with `_role`. */
  items: Item[];
  /** Blobs that opened: to acknowledge once their items are safe. */
  ids: string[];
  /** Blobs that didn't open, with the reason. */
  unreadable: { id: string; reason: string }[];
}

export interface MediaOptions {
  mime?: string;
  /** Absent: the relay keeps the stamp that it has. */
  private?: boolean;
  /** Absent: the form that the relay asks for. */
  form?: ChunkForm;
}

export interface ListedMedia {
  eventId: string;
  origin: 'phone' | 'desktop' | 'import';
  createdAt: number;
  role: string;
  vis?: 'private' | 'shared';
}

export interface MomentMedia {
  photo?: Uint8Array;
  video?: Uint8Array;
  mime?: string;
  /** Smaller pictures of the photo, or of a still of the clip. */
  preview?: Uint8Array;
  tile?: Uint8Array;
  private?: boolean;
}

const CHUNK = 8 * 1024 * 1024;
const CLIP_PART = 4 * 1024 * 1024;
const VERSION = 'kinhaven-v320';

/** Registers a new family, as the phone of the parent who starts it does. */
export async function createFamily(relay: RelayAddress, options: PhoneOptions = {}): Promise<Phone> {
  const answer = await trustingFetch(relay.certificate)(`${relay.url}/v1/register`, { method: 'POST' });
  if (!answer.ok) throw new Error(`The relay refused a new family: ${answer.status}.`);
  const { accountId, token } = (await answer.json()) as { accountId: string; token: string };
  const key = randomBytes(32).toString('base64');
  const kids = (options.children ?? []).map(({ id, name, dob = '' }) => ({ id, name, dob }));
  const grant: Grant = { v: 1, url: relay.url, account: accountId, token, key, kids };
  const phone = new Phone(grant, relay.certificate, options);
  await phone.register();
  // A family's first phone is its copy of everything, so it drains the mailbox from the start.
  await phone.pull();
  return phone;
}

/** Joins by the pairing code that a computer shows, given as the code itself or as the address in its QR picture. */
export async function pairPhone(
  code: string,
  certificate: string,
  options: PhoneOptions = {},
): Promise<Phone> {
  const text = /(?:#pair=|^kinhaven-relay:)([\w-]+)$/.exec(code)?.[1];
  if (!text) throw new Error(`This is no pairing code: ${code}`);
  const grant = JSON.parse(Buffer.from(text, 'base64url').toString('utf8')) as Grant;
  const phone = new Phone(checkGrant(grant), certificate, options);
  await phone.register();
  return phone;
}

/** Joins by an invite as another computer does; `deviceId` names that computer. */
export async function joinFamily(
  relay: RelayAddress,
  { inviteId, accessCode }: Pick<NewInvite, 'inviteId' | 'accessCode'>,
  options: PhoneOptions = {},
): Promise<Phone> {
  const fetch = trustingFetch(relay.certificate);
  const answer = await fetch(`${relay.url}/v1/invite/${inviteId}`);
  if (!answer.ok) throw new Error(`The relay refused the invite: ${answer.status}.`);
  const grant = unwrapInvite((await answer.json()) as WrappedInvite, accessCode) as Grant;
  const deviceId = options.deviceId ?? randomBytes(6).toString('hex');
  const phone = new Phone(checkGrant(grant), relay.certificate, { ...options, deviceId });
  await phone.register();
  await fetch(`${relay.url}/v1/invite/${inviteId}/claimed`, { method: 'POST' });
  return phone;
}

export class Phone {
  readonly url: string;
  readonly account: string;
  readonly token: string;
  readonly key: Buffer;
  readonly children: Child[];
  /** What the joining invite granted. */
  readonly access: unknown;
  readonly deviceId: string;
  readonly #fetch: typeof fetch;
  readonly #now: () => number;

  constructor(grant: Grant, certificate: string, { deviceId, now = Date.now }: PhoneOptions) {
    this.url = grant.url;
    this.account = grant.account;
    this.token = grant.token;
    this.key = Buffer.from(grant.key, 'base64');
    this.children = grant.kids;
    this.access = grant.access ?? null;
    this.deviceId = deviceId ?? `phone-${randomBytes(6).toString('hex')}`;
    this.#fetch = trustingFetch(certificate);
    this.#now = now;
  }

  /** Any call with this device's token and headers; the answer as it comes, refusals too. */
  call(
    method: string,
    path: string,
    body?: object | Uint8Array | string,
    headers: Record<string, string> = {},
  ): Promise<Response> {
    const raw = typeof body === 'string' || body instanceof Uint8Array;
    return this.#fetch(`${this.url}${path}`, {
      method,
      headers: {
        authorization: `Bearer ${this.token}`,
        'x-device-id': this.deviceId,
        'x-app-version': VERSION,
        'x-device-kind': this.deviceId.startsWith('phone-') ? 'phone' : 'desktop',
        ...(body !== undefined && { 'content-type': raw ? 'application/octet-stream' : 'application/json' }),
        ...headers,
      },
      body: raw ? (body as BodyInit) : body && JSON.stringify(body),
      signal: AbortSignal.timeout(60_000),
    });
  }

  async register(): Promise<void> {
    await this.#ask('POST', '/v1/device', { deviceId: this.deviceId });
  }

  // The mailbox

  /** Sends moments, calendar entries and ops to the family's other devices; answers the blob's id. */
  push(items: Item[], { private: closed = false } = {}): Promise<string> {
    return this.#post({ deviceId: this.deviceId, updatedAt: this.#now(), events: items }, closed);
  }

  /** What waits for this device. It comes again until it is acknowledged. */
  async pull(): Promise<Delivery> {
    const { items: listed } = await this.#read<{ items: { id: string; role?: string }[] }>(
      `/v1/pull?device=${this.deviceId}`,
    );
    const delivery: Delivery = { items: [], ids: [], unreadable: [] };
    for (const { id, role = '' } of listed) {
      const sealed = await (await this.#ask('GET', `/v1/blob/${id}`)).text();
      try {
        const payload = JSON.parse(unseal(sealed, this.key)) as Item;
        // A piece of a clip that another phone sends brings no item.
        if (payload.__mediaChunk !== true)
          delivery.items.push(...itemsOf(payload).map((item) => ({ ...item, _role: role })));
        delivery.ids.push(id);
      } catch (error) {
        delivery.unreadable.push({ id, reason: String(error) });
      }
    }
    return delivery;
  }

  async acknowledge(ids: string[]): Promise<void> {
    await this.#ask('POST', '/v1/ack', { ids });
  }

  // Moments and their media

  /** Publishes a moment's media and then the moment that refers to it; answers its id. */
  async addMoment(moment: Item, media: MomentMedia = {}): Promise<string> {
    const whole = await this.publishMoment(moment, media);
    await this.push([whole], { private: media.private });
    return String(whole.id);
  }

  /** Publishes a moment's media and answers the moment that refers to it, as the other devices are to get it. */
  async publishMoment(moment: Item, media: MomentMedia = {}): Promise<Item> {
    const { photo, video, preview, tile, private: closed = false } = media;
    const id = typeof moment.id === 'string' ? moment.id : randomUUID();
    const mime = media.mime ?? (video ? 'video/mp4' : 'image/jpeg');
    const original = video ?? photo;
    if (original) await this.putMedia(id, original, { mime, private: closed });
    if (preview) await this.putMedia(`${id}-px`, preview, { private: closed });
    if (tile) await this.putMedia(`t-${id}`, tile, { private: closed });
    const clip = video && { mediaId: id, n: chunksOf(video), name: `${id}.${mime.slice(6)}`, mime };
    const picture = photo && !video ? { mediaId: id, proxyId: `${id}-px`, mime } : undefined;
    return this.#moment(id, moment, clip, picture);
  }

  /** Sends a clip through the mailbox, part by part, and then its moment; answers the moment's id. */
  async sendClip(moment: Item, bytes: Uint8Array, name = 'clip.mp4', partSize = CLIP_PART): Promise<string> {
    const id = randomUUID();
    const clip = { mediaId: id, n: Math.ceil(bytes.length / partSize), name, mime: 'video/mp4' };
    for (let i = 0; i < clip.n; i++) {
      const part = Buffer.from(bytes.subarray(i * partSize, (i + 1) * partSize));
      await this.#post({ __mediaChunk: true, i, ...clip, b64: part.toString('base64') });
    }
    await this.push([this.#moment(id, moment, clip)]);
    return id;
  }

  async putMedia(id: string, bytes: Uint8Array, options: MediaOptions = {}): Promise<void> {
    const { mime = 'image/jpeg', private: closed } = options;
    const form = options.form ?? (await this.#wantedForm());
    const at = `/v1/media/${encodeURIComponent(id)}`;
    const stamp: Record<string, string> = closed === undefined ? {} : { 'x-private': closed ? '1' : '0' };
    const n = chunksOf(bytes);
    for (let i = 0; i < n; i++) {
      const part = bytes.subarray(i * CHUNK, (i + 1) * CHUNK);
      await this.#ask('PUT', `${at}/${i}`, sealChunk(part, i, this.key, form), stamp);
    }
    const enc = form === 'm1' && { enc: 'm1' };
    const manifest = { n, mime, size: bytes.length, updatedAt: this.#now(), ...enc };
    await this.#ask('PUT', `${at}/manifest`, manifest, stamp);
  }

  /** The original bytes; fails when chunks and manifest don't agree. */
  async getMedia(id: string): Promise<{ bytes: Buffer; mime: string; form: ChunkForm }> {
    const at = `/v1/media/${encodeURIComponent(id)}`;
    const { n, mime, size, enc } = await this.#read<{ n: number; mime: string; size?: number; enc?: string }>(
      `${at}/manifest`,
    );
    const form = enc === 'm1' ? 'm1' : 'json';
    const parts: Buffer[] = [];
    for (let i = 0; i < n; i++) {
      const body = Buffer.from(await (await this.#ask('GET', `${at}/${i}`)).arrayBuffer());
      const chunk = unsealChunk(body, i, this.key);
      if (chunk.form !== form) throw new Error(`Chunk ${i} of ${id} is in the form ${chunk.form}.`);
      if (i < n - 1 && chunk.bytes.length !== CHUNK) throw new Error(`Chunk ${i} of ${id} isn't a full one.`);
      parts.push(chunk.bytes);
    }
    const bytes = Buffer.concat(parts);
    if (size !== undefined && size !== bytes.length) throw new Error(`${id} should have ${size} bytes.`);
    return { bytes, mime, form };
  }

  listMedia(): Promise<{ eventIds: string[]; items: ListedMedia[] }> {
    return this.#read('/v1/media');
  }

  // The family's documents

  /** What the family's authority published last; null when nothing was. */
  async readSnapshot(): Promise<Item | null> {
    return this.#readDocument('/v1/snapshot');
  }

  async readState(): Promise<Item | null> {
    return this.#readDocument('/v1/state');
  }

  /** Publishes as the phone that holds the family's authority; from then on no computer may. */
  async writeSnapshot(snapshot: Item): Promise<void> {
    await this.#ask('PUT', '/v1/snapshot', seal(JSON.stringify({ cp: 1, ...snapshot }), this.key));
  }

  // Letting others in

  /** Invites the second parent's computer, or the computer that keeps the family's archive. */
  async invite(kind: 'coparent' | 'archive', folders: SharedFolder[] = []): Promise<NewInvite> {
    const { token } = (await (await this.#ask('POST', `/v1/${kind}/token`)).json()) as { token: string };
    const access = kind === 'coparent' ? { model: 2, folders } : null;
    const accessCode = newAccessCode();
    const bundle = { ...this.#grant(), token, access };
    const answer = await this.#ask('POST', '/v1/invite', { ...wrapInvite(bundle, accessCode), kind });
    const { inviteId, expiresAt } = (await answer.json()) as { inviteId: string; expiresAt: number };
    return { inviteId, accessCode, joinUrl: `${this.url}/join/${inviteId}`, expiresAt };
  }

  /** The code by which another device gets this one's own access. */
  pairingCode(): string {
    return `kinhaven-relay:${Buffer.from(JSON.stringify(this.#grant())).toString('base64url')}`;
  }

  #grant(): Grant {
    const { url, account, token, key, children: kids } = this;
    return { v: 1, url, account, token, key: key.toString('base64'), kids };
  }

  #moment(id: string, moment: Item, clip?: object, picture?: object): Item {
    const now = this.#now();
    return {
      id,
      ts: new Date(now).toISOString(),
      addedAt: now,
      kidId: null,
      type: clip ? 'video' : picture ? 'photo' : 'moment',
      text: '',
      scope: 'shared',
      folderId: null,
      folderOnly: false,
      ...moment,
      ...(clip && { _videoRef: clip }),
      ...(picture && { _photoRef: picture }),
    };
  }

  async #post(payload: object, closed = false): Promise<string> {
    const lane: Record<string, string> = closed ? { 'x-private': '1' } : {};
    const answer = await this.#ask('POST', '/v1/push', seal(JSON.stringify(payload), this.key), lane);
    return ((await answer.json()) as { id: string }).id;
  }

  async #wantedForm(): Promise<ChunkForm> {
    return (await this.#read<{ mediaFmt?: string }>('/v1/config')).mediaFmt === 'm1' ? 'm1' : 'json';
  }

  async #readDocument(path: string): Promise<Item | null> {
    const answer = await this.call('GET', path);
    if (answer.status === 404) return null;
    if (!answer.ok) throw new Error(`GET ${path} was refused: ${answer.status}.`);
    return JSON.parse(unseal(await answer.text(), this.key)) as Item;
  }

  async #read<T>(path: string): Promise<T> {
    return (await (await this.#ask('GET', path)).json()) as T;
  }

  async #ask(...call: Parameters<Phone['call']>): Promise<Response> {
    const answer = await this.call(...call);
    if (!answer.ok)
      throw new Error(`${call[0]} ${call[1]} was refused: ${answer.status} ${await answer.text()}`);
    return answer;
  }
}

function itemsOf(payload: Item): Item[] {
  const fields = Object.keys(payload).join();
  if (fields !== 'deviceId,updatedAt,events') throw new Error(`A payload has the fields ${fields}.`);
  return payload.events as Item[];
}

function chunksOf(bytes: Uint8Array): number {
  return Math.max(1, Math.ceil(bytes.length / CHUNK));
}

function checkGrant(grant: Grant): Grant {
  const { v, url, account, token, key, kids } = grant;
  const whole =
    v === 1 && url.startsWith('https://') && !url.endsWith('/') && account && token && Array.isArray(kids);
  if (!whole || Buffer.from(key, 'base64').length !== 32) throw new Error('The code lets nobody in.');
  if (kids.some((child) => Object.keys(child).join() !== 'id,name,dob'))
    throw new Error('The code tells more or less of the children than their id, name and date of birth.');
  return grant;
}
