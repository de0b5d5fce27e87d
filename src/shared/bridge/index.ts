// The whole bridge: every area that the page finds on `kinhaven`, in one table.

import { api } from './api';
import { archive } from './archive';
import { asr } from './asr';
import { backup } from './backup';
import { calendar } from './calendar';
import { carried } from './carried';
import { clipboard } from './clipboard';
import { diagnostics } from './diagnostics';
import { dialogs } from './dialogs';
import { documents } from './documents';
import { email } from './email';
import { fs } from './fs';
import { health } from './health';
import { importCloud } from './import-cloud';
import { importData } from './import-data';
import { media } from './media';
import { mailPages } from './mail-pages';
import { mailSend } from './mail-send';
import { mobile } from './mobile';
import { newsletter } from './newsletter';
import { openers } from './openers';
import { pdf } from './pdf';
import { photos } from './photos';
import { power } from './power';
import { secrets } from './secrets';
import { snapRun } from './snap-run';
import { snapWindow } from './snap-window';
import { storage } from './storage';
import { sync } from './sync';
import { system } from './system';
import { top as ownTop } from './top';
import { updater } from './updater';
import { videos } from './videos';
import { workspace } from './workspace';
import { relayAccount } from './relay-account';
import { relayDrain } from './relay-drain';
import { relayMailbox } from './relay-mailbox';
import { relayMedia } from './relay-media';
import { relayOutbox } from './relay-outbox';
import { relayPurge } from './relay-purge';
import { relayRail } from './relay-rail';
import { relaySenders } from './relay-senders';
import {
  connect,
  join,
  type Event,
  type Methods,
  type Registrations,
  type Table,
  type Transport,
} from './table';

/** Several features answer the relay area; the page sees one. */
const relay = join(
  join(join(relayAccount, relayMailbox), join(relayMedia, relayOutbox)),
  join(join(relayRail, relayDrain), join(join(relayPurge, relaySenders), diagnostics)),
);

export const areas = {
  api,
  archive,
  asr,
  backup,
  calendar,
  carried,
  clipboard,
  dialogs,
  email: join(email, mailSend),
  fs,
  health,
  importCloud,
  importData,
  mailPages,
  media,
  mobile,
  newsletter,
  pdf,
  photos: join(photos, documents),
  power,
  relay,
  secrets,
  snapRun,
  snapWindow,
  storage,
  sync,
  system,
  updater,
  videos,
  workspace,
};

/** What stands on `kinhaven` itself. */
export const top = join(ownTop, openers);

type Areas = typeof areas;

/** The one object through which the page reaches the host. */
export type Kinhaven = { readonly [A in keyof Areas]: Methods<Areas[A]> } & Methods<typeof top> & {
    /** "darwin", "win32" or whatever the system calls itself. */
    readonly platform: string;
    readonly version: string;
  };

/** Builds `kinhaven` over any transport: the real one in the window, a fake in tests. */
export function createKinhaven(
  transport: Transport,
  values: { platform: string; version: string },
): Kinhaven {
  const registrations: Registrations = new Map();
  const built: Record<string, unknown> = {
    ...(connect(top.rows, transport, registrations) as object),
    ...values,
  };
  for (const [name, each] of Object.entries(areas))
    built[name] = connect(each.rows, transport, registrations);
  return Object.freeze(built) as unknown as Kinhaven;
}

type AllRows = Areas[keyof Areas]['rows'] | typeof top.rows;
type ChannelIn<Rows, Row> = Rows extends Table
  ? { [M in keyof Rows]: Rows[M] extends Row ? Rows[M]['channel'] : never }[keyof Rows]
  : never;

/** The names of the events that the host may send. */
export type EventChannel = ChannelIn<AllRows, Event>;

/** How a host feature tells the page something. False when there is no page to hear it. */
export type Emit = (channel: EventChannel, payload?: unknown) => boolean | void;
