// The two smaller pictures of a moment: the tile of a phone's grid and the preview that fills its screen. They are made here
// and put on the relay when a phone scrolls to the moment, and anew when its photo was edited.

import type { Moment } from '../../../shared/document';
import { PROXY, TILE } from '../../../shared/media-objects';
import { _photoSrc } from '../../core/outbox';
import { momentById } from '../../moments/store';
import { _clipWaiting } from '../../moments/waiting-clip';
import { isAdmins } from '../../sharing/author';
import { pass } from '../../sharing/door';
import { mayLeave } from '../../sharing/push-set';
import { _thumbFor } from '../snapshot/thumbs';
import { checkStamps } from './reconcile';
import { _mvisDecl } from './visibility';

export type Tier = 'tile' | 'proxy';

/** Answers a data URL, or nothing for a file that can't be read. */
type Draw = (source: string, tier: Tier) => Promise<string | null>;

/** What this page has published: by a moment's id, what its picture was made from. */
const _thumbsServed = new Map<string, string>();
const _proxiesServed = new Map<string, string>();

const SIZES = { tile: TILE, proxy: PROXY };
const SERVED = { tile: _thumbsServed, proxy: _proxiesServed };

/** `refresh`: the photos were changed, and what the relay has of them is to be replaced. */
export async function publishRequestedThumbs(
  ids: readonly string[],
  { refresh = false }: { refresh?: boolean } = {},
): Promise<void> {
  // The relay takes them from nobody else.
  if (!isAdmins()) return;
  if (refresh) for (const id of ids) forget(id);
  for (const id of ids) {
    const moment = momentById(id);
    if (!moment) continue;
    if (!isServed(moment, 'tile')) await publishPicture(id, 'tile', drawOnce);
    if (!isServed(moment, 'proxy')) await publishPicture(id, 'proxy');
  }
}

export function isServed(moment: Moment, tier: Tier): boolean {
  return SERVED[tier].get(moment.id) === sourceOf(moment, tier);
}

/**
 * The picture that one of the two is made from; blank when the moment has none here, or has none to give. A clip has a tile
 * of its still, and no preview.
 */
export function sourceOf(moment: Moment | undefined, tier: Tier): string {
  if (!moment || !mayLeave(moment, 'own devices')) return '';
  const { photo, poster, video } = moment;
  if (tier === 'tile') return _photoSrc(photo) || _photoSrc(poster);
  return poster || video || _clipWaiting(moment) ? '' : _photoSrc(photo);
}

/** `kept`: nothing landed, and a later pass may try again. */
export async function publishPicture(
  id: string,
  tier: Tier,
  draw: Draw = drawAnew,
): Promise<'sent' | 'kept' | 'unreadable'> {
  const source = sourceOf(momentById(id), tier);
  if (!source) return 'kept';
  const dataUrl = await draw(source, tier);
  if (!dataUrl) return 'unreadable';
  // While it was drawn, the photo can have been edited, or its folder become computer-only.
  const picture = sourceOf(momentById(id), tier) === source && pass(dataUrl, [id], 'own devices');
  if (!picture) return 'kept';
  const priv = _mvisDecl(id);
  const answer = await kinhaven.relay
    .thumbPut(id, picture, { proxy: tier === 'proxy', priv })
    .catch(() => null);
  checkStamps([{ eventId: id, priv }]);
  if (!answer?.ok) return 'kept';
  SERVED[tier].set(id, source);
  return 'sent';
}

function forget(id: string): void {
  _thumbsServed.delete(id);
  _proxiesServed.delete(id);
}

/** The page keeps these for as long as it lives, which is too much for previews and for a whole archive. */
function drawOnce(source: string, tier: Tier): Promise<string | null> {
  return _thumbFor(source, SIZES[tier]);
}

async function drawAnew(source: string, tier: Tier): Promise<string | null> {
  const answer = await kinhaven.photos.thumb(source, SIZES[tier]).catch(() => null);
  return answer?.ok ? answer.dataUrl : null;
}
