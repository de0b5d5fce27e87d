// The family's archive: every photo, video and document as an ordinary file in the data folder. One object for the whole
// host; whoever stores, finds or shrinks a file asks it.

import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { archive } from '../../shared/bridge/archive';
import type { carried } from '../../shared/bridge/carried';
import type { media } from '../../shared/bridge/media';
import type { relayPurge } from '../../shared/bridge/relay-purge';
import type { Handlers } from '../../shared/bridge/table';
import type { Host } from '../core/host';
import { attachmentChannels, type AttachmentChannels } from './attachments';
import { carriedChannels } from './carried';
import { mediaChannels, type MediaChannels } from './channels';
import { formerFileChannels } from './former-files';
import { createLibrary, type Disk, type Library } from './library';
import { runProgram, type Run } from './mac-tools';
import { createMedia, type Media } from './media';
import { createPhoneClips, type PhoneClips } from './phone-clips';
import { createPictures, type Pictures } from './pictures';
import { createPlaces, type Places } from './places';
import { purgeChannels } from './purge-deleted';

export interface Archive extends Places, Pictures, Media, PhoneClips, Library {
  /** What the page may ask. */
  readonly channels: MediaChannels &
    AttachmentChannels &
    Handlers<typeof archive> &
    Handlers<typeof carried> &
    Handlers<typeof media> &
    Handlers<typeof relayPurge>;
}

/** What tests replace: macOS' programs, the disk, and the folder in which documents are shown. */
export interface System extends Disk {
  run?: Run;
  previews?: string;
}

export function createArchive(
  host: Host,
  { run = runProgram, previews = join(tmpdir(), 'kinhaven-view'), ...disk }: System = {},
): Archive {
  const places = createPlaces(host);
  const pictures = createPictures(host, run);
  const media = createMedia(host, places, pictures, run);
  const clips = createPhoneClips(host, places, media);
  const { library, channels } = createLibrary(host, places, media, disk);
  return {
    ...places,
    ...pictures,
    ...media,
    ...clips,
    ...library,
    channels: {
      ...mediaChannels(host, { ...places, ...pictures, ...media, ...clips }),
      ...attachmentChannels(host, places, media, previews),
      ...channels,
      ...purgeChannels(host, places),
      ...formerFileChannels(host),
      ...carriedChannels(host),
    },
  };
}
