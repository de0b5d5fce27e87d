import type { Moment } from '../../../shared/document/index';
import { mediaKey } from '../../../shared/media-objects';
import type { QueuedMoment } from './outbox-file';

/**
 * A moment as the phones take it in from an archive machine: like one that a phone added, with its media on the relay.
 * `extra` comes last and replaces fields; with `video` it is a clip.
 */
export function _archiveLeanMoment(
  moment: Partial<QueuedMoment> & { id: string },
  mime: string,
  extra: object = {},
  video: Moment['_videoRef'] | null = null,
  now: () => number = Date.now,
): Moment {
  const { id, ts, addedAt, kidId, type, text, folderId, folderOnly, tags } = moment;
  return {
    id,
    ts,
    addedAt: addedAt ?? now(),
    kidId: kidId ?? null,
    type: type || 'moment',
    text: text ?? '',
    scope: 'shared',
    source: 'desktop',
    folderId: folderId ?? null,
    folderOnly: Boolean(folderId && folderOnly),
    ...(Array.isArray(tags) && tags.length > 0 && { tags }),
    ...(video ? { _videoRef: video } : { _photoRef: { mediaId: id, proxyId: mediaKey.proxy(id), mime } }),
    ...extra,
  };
}
