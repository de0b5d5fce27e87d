// A family to look at and to test with: two parents, three children, and everything that two years leave behind.
// The same moment in time always gives the same family.

import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Child, FamilyDocument, Moment, Newsletter } from '../src/shared/document';
import { randomFrom, sampleDrawing, samplePhoto, type Drawing, type Scene, type Size } from './sample-photos';
import {
  calendar,
  children,
  contacts,
  healthRecords,
  inbox,
  letters,
  madeLists,
  settings,
  timesAround,
  type Times,
} from './sample-records';
import { moments as written, recipes } from './sample-texts';

/** A big family shows the same pictures again. */
const mostPictures = 60;

export interface Picture extends Size {
  path: string;
  seed: number;
  photo?: Scene;
  drawing?: Drawing;
  /** It stands for a clip. */
  clip?: true;
}

/** The whole document. Photos are named in the archive of `dataDir`; `writeSampleFamily` makes them too. */
export function sampleFamily(now: Date, moments = 60, dataDir = 'kinhaven-data'): FamilyDocument {
  return composeFamily(now, moments, dataDir).document;
}

/** Writes the family and its pictures into an empty data folder, in the form in which the app keeps them. */
export async function writeSampleFamily(
  dataDir: string,
  now: Date = new Date(),
  moments = 60,
): Promise<FamilyDocument> {
  const { document, pictures } = composeFamily(now, moments, dataDir);
  await Promise.all(
    pictures.map(async (picture) => {
      await mkdir(dirname(picture.path), { recursive: true });
      await writeFile(picture.path, await drawPicture(picture));
    }),
  );
  await addRecipePhotos(document);
  for (const [key, value] of Object.entries(document))
    await writeFile(join(dataDir, `${key}.json`), JSON.stringify(value, null, 2));
  return document;
}

export async function addRecipePhotos({ lists }: FamilyDocument): Promise<void> {
  for (const [i, recipe] of lists.recipes.items.entries()) {
    if (!recipes[i]?.photo) continue;
    const photo = await samplePhoto('table', 200 + i, { width: 480, height: 360 });
    recipe.photo = `data:image/jpeg;base64,${photo.toString('base64')}`;
  }
}

export function drawPicture({ photo, drawing, seed, width, height }: Picture): Promise<Buffer> {
  const size = { width, height };
  return photo ? samplePhoto(photo, seed, size) : sampleDrawing(drawing ?? 'house', seed, size);
}

/** The document, and how to draw each picture that its moments and letters name. */
export function composeFamily(
  now: Date,
  count = written.length,
  dataDir = 'kinhaven-data',
): { document: FamilyDocument; pictures: Picture[] } {
  const time = timesAround(now);
  const { events, pictures } = madeMoments(now, count, dataDir);
  const family = children(time);
  const newsletters = lastNewsletter(events, family, time);
  const lists = madeLists(time);
  const document: FamilyDocument = {
    config: settings(time, newsletters[0]?.sentAt),
    family,
    events: [...events, ...healthRecords(time)].toSorted((a, b) => (a.addedAt ?? 0) - (b.addedAt ?? 0)),
    people: contacts(time),
    inbox: inbox(time),
    dismissedEmails: [],
    newsletters,
    calendar: { events: calendar(time, lists), deleted: [] },
    lists,
    listOps: [],
    lettersCards: letters(time, pictures.find((picture) => picture.drawing === 'rainbow')?.path ?? ''),
    memory: {
      senderRules: {
        'office@hillview-primary.example': {
          id: 'rule-school',
          email: 'office@hillview-primary.example',
          folderId: 'f_school',
          folderName: 'School',
          child: null,
          hitCount: 3,
          source: 'learned',
          createdAt: time.ms(-60),
          updatedAt: time.ms(-8),
          lastUsed: time.ms(-8),
        },
      },
    },
  };
  return { document, pictures };
}

function madeMoments(now: Date, count: number, dataDir: string): { events: Moment[]; pictures: Picture[] } {
  const pictures: Picture[] = [];
  const events: Moment[] = [];
  let shown = 0;
  for (let i = 0; i < count; i++) {
    const random = randomFrom(i - count);
    // The newest texts belong to the newest moments, however many there are.
    const at = (((i - count) % written.length) + written.length) % written.length;
    const { who, type, text, photo, drawing, clip, folder, tags, byBen } = written[
      at
    ] as (typeof written)[number];
    const ts = capturedAt(now, (count - 1 - i) / Math.max(count - 1, 1), random, photo === 'night');
    const later = ts.getTime() + Math.floor(random() * 90) * 60_000;
    const addedAt = i === count - 1 ? now.getTime() : Math.min(later, now.getTime());
    const moment: Moment = {
      id: `moment-${i + 1}`,
      ts: ts.toISOString(),
      addedAt,
      kidId: who && `k-${who}`,
      type,
      text,
      tags: (tags ?? []).map((name) => `person-${name}`),
      folderId: folder ? `f_${folder}` : null,
      scope: 'shared',
    };
    if (byBen) moment._role = 'coparent';
    if (photo || drawing) {
      if (pictures.length < mostPictures) {
        const upright = (photo === 'garden' || photo === 'forest') && random() < 0.6;
        pictures.push({
          path: join(
            dataDir,
            'archive',
            'photos',
            String(new Date(addedAt).getFullYear()),
            `${drawing ? 'drawing' : 'IMG'}_${2041 + i}.jpg`,
          ),
          seed: at,
          ...(photo ? { photo } : { drawing }),
          ...(clip && { clip }),
          ...(upright ? { width: 900, height: 1200 } : { width: 1200, height: 900 }),
        });
      }
      moment.photo = pictures[shown++ % pictures.length]?.path ?? null;
    }
    events.push(moment);
  }
  return { events, pictures };
}

/** Two years back at `age` 1 and today at 0, closer together towards today, at an hour when children are up. */
function capturedAt(now: Date, age: number, random: () => number, isNight: boolean): Date {
  const days = Math.round(720 * age ** 1.5);
  const minutes = isNight
    ? 20 * 60 + Math.floor(random() * 50)
    : 7 * 60 + 12 + Math.floor(random() * 11 * 60);
  const at = new Date(now.getFullYear(), now.getMonth(), now.getDate() - days, 0, minutes);
  if (at > now) at.setDate(at.getDate() - 1);
  return at;
}

/** The issue that went out a month ago, and the marks that it left on its moments. */
function lastNewsletter(events: Moment[], family: Child[], time: Times): Newsletter[] {
  const sentAt = time.ms(-27);
  const shown = events
    .filter(
      (moment) => moment.photo && moment.text && moment.type !== 'drawing' && (moment.addedAt ?? 0) < sentAt,
    )
    .slice(-6);
  const last = shown.at(-1);
  if (!last) return [];
  for (const moment of events)
    if (moment.photo && moment.text && (moment.addedAt ?? 0) < sentAt) moment.newsletterPublished = true;
  const month = new Date(last.ts ?? 0).toLocaleDateString('en-GB', { month: 'long' });
  const year = new Date(last.ts ?? 0).getFullYear();
  const items = shown.map(({ id, kidId, ts, text }) => ({
    id,
    kidId,
    kid: family.find((child) => child.id === kidId)?.name ?? 'Family',
    when: ts,
    text,
    img: '',
    imgs: [],
  }));
  const captions = items.map(({ kid, text }) => `<p><b>${kid}</b> ${text}</p>`).join('');
  return [
    {
      id: `nl-${sentAt}`,
      sentAt,
      title: 'The Family',
      month,
      year,
      publishedEventIds: shown.map(({ id }) => id),
      items,
      html: `<!doctype html><meta charset="utf-8"><h1>The Family</h1><p>${month} ${year}</p>${captions}`,
      sent: true,
    },
  ];
}
