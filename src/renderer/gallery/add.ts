// How pictures get into the gallery: picked, or dropped onto it. The host has copied each into the archive by then.

import type { ImportedPhoto } from '../../shared/bridge/photos';
import type { ImportedVideo } from '../../shared/bridge/videos';
import type { Moment } from '../../shared/document';
import { kidById, toast } from '../core/basics';
import { takeIn } from '../core/records/loose-files';
import { HOST } from '../core/state';
import { refresh } from '../core/views';
import { addEvents, saidOf } from '../moments/store';
import { droppedPaths, tellFailure } from '../moments/taking-in';
import { defaultScope } from '../sharing/scopes';
import { openDrawing } from './lightbox';
import { galleryTab, placeForNew } from './rules';

type Dropped = Awaited<ReturnType<typeof kinhaven.photos.importPaths>>;

/** More dropped at once than this, and nobody is asked for a title. */
const FEW = 3;

let picking = false;

export async function addDrawings(): Promise<void> {
  if (picking) return;
  const tab = galleryTab();
  picking = true;
  try {
    await takeIn(kinhaven.photos.pickAndImport(), async (answer) => {
      if (answer.ok && answer.photos.length) await fileDrawings(answer.photos, placeForNew(tab), true);
      tellFailure(answer);
    });
  } finally {
    picking = false;
  }
}

/** One drawing for each photo. `offerTitle` opens the first, so that its title can be typed at once. */
export async function fileDrawings(
  photos: readonly ImportedPhoto[],
  { kidId, folderId }: { kidId: string | null; folderId: string | null },
  offerTitle: boolean,
): Promise<void> {
  const filed = await addEvents(
    photos.map(({ path, takenAt }) => ({
      kidId,
      folderId,
      type: 'drawing',
      text: '',
      photo: path,
      ...(takenAt && { ts: new Date(takenAt).toISOString() }),
    })),
  );
  refresh('gallery');
  const [first] = filed;
  if (!first) return;
  const child = kidById(kidId)?.name;
  const count = `${filed.length} drawing${filed.length === 1 ? '' : 's'}`;
  toast(saidOf(filed.at(-1)!, `${count} filed to ${child ? `${child}'s` : 'the'} gallery ✓`));
  if (offerTitle) openDrawing(first.id);
}

export function galDragOver(grid: HTMLElement, event: Event): void {
  event.preventDefault();
  grid.classList.add('dragging');
}

export function galDragLeave(grid: HTMLElement, event: Event): void {
  const to = (event as DragEvent).relatedTarget;
  if (!(to instanceof Node && grid.contains(to))) grid.classList.remove('dragging');
}

export async function galDrop(grid: HTMLElement, event: Event): Promise<void> {
  event.preventDefault();
  grid.classList.remove('dragging');
  const paths = droppedPaths(event);
  if (!paths.length) {
    const files = { Mac: 'Finder', PC: 'File Explorer', computer: 'Files' }[HOST];
    toast(`Drop image files (from ${files}, Downloads or Photos)`);
    return;
  }
  const place = placeForNew(galleryTab());
  await takeIn(kinhaven.photos.importPaths(paths), (answer) => fileDropped(answer, place));
}

async function fileDropped(answer: Dropped, place: ReturnType<typeof placeForNew>): Promise<void> {
  if (!answer.ok) {
    toast("Couldn't read those files");
    return;
  }
  const { photos, videos } = answer;
  const last = await addVideos(videos, place);
  if (photos.length) await fileDrawings(photos, place, photos.length <= FEW);
  else if (last) {
    refresh('gallery');
    toast(saidOf(last, `Added ${videos.length} video${videos.length > 1 ? 's' : ''} 🎬`));
  }
  tellFailure(answer);
}

async function addVideos(
  videos: readonly ImportedVideo[],
  place: { kidId: string | null; folderId: string | null },
): Promise<Moment | undefined> {
  const added = await addEvents(
    videos.map(({ path, poster, takenAt }) => ({
      ...place,
      type: 'video',
      text: '',
      video: path,
      poster,
      scope: defaultScope('drawing'),
      ...(takenAt && { ts: new Date(takenAt).toISOString() }),
    })),
  );
  return added.at(-1);
}
