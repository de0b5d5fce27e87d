// What each photo service puts into an export: the names of its files, its lists, and what they say of a photo.

import { createHash } from 'node:crypto';
import { box, jpegSegment, mp4Bytes, pngBytes, tiffBytes } from '../src/host/archive/testing/media-files';

/** A photo or clip as the family made it. */
export interface Shot {
  at: number;
  /** As `2024-05-01 09:05:30`. */
  clock: string;
  caption: string;
  isClip: boolean;
}

export interface ExportFile {
  name: string;
  /** Made when it's written, from one of a few pictures: an export may hold tens of thousands. */
  bytes: (pictures: readonly Buffer[]) => Buffer;
  /** What the packer's clock says of the file. */
  clock?: string;
}

/** What a family should find of a file. */
export interface Found {
  /** When it was taken; null for what is no photo of its own. */
  ms: number | null;
  caption: string;
  role: 'photo' | 'overlay';
}

export interface Shape {
  /** Lists stand first, as they do in the first part of a real export. */
  files: ExportFile[];
  found: Record<string, Found>;
}

export type Service = keyof typeof shapes;

export const shapes = {
  /** The list has no links: only the packed time tells which entry is which. */
  snapchat(shots: Shot[]): Shape {
    const { files, found, add } = shape();
    const rows = shots.map((shot) => {
      const stem = `memories/${shot.clock.slice(0, 10)}_${idOf(shot)}`;
      // A ZIP keeps every other second only.
      const ms = worldMs(shot) + (shot.at % 2) * 1000;
      add(`${stem}-main`, shot, { ms, caption: '' }, new Date(ms - 25_000));
      if (shot.at % 6 === 0) {
        const name = `${stem}-overlay.png`;
        files.push({ name, bytes: () => pngBytes('rgba'), clock: shot.clock });
        found[name] = { ms: null, caption: '', role: 'overlay' };
      }
      return {
        Date: `${clockOf(ms)} UTC`,
        'Media Type': shot.isClip ? 'Video' : 'Image',
        Location: 'Latitude, Longitude: 0.0, 0.0',
        'Download Link': '',
        'Media Download Url': '',
      };
    });
    return { files: [list('json/memories_history.json', { 'Saved Media': rows }), ...files], found };
  },

  /** A record beside each photo; some come in another part than their photo. */
  google(shots: Shot[]): Shape {
    const { files, found, add } = shape();
    const late: ExportFile[] = [];
    for (const shot of shots) {
      const folder = (of: Shot) => `Takeout/Google Photos/Photos from ${of.clock.slice(0, 4)}`;
      const number = (of: Shot) => `IMG_${String(of.at).padStart(5, '0')}`;
      const truth = { ms: worldMs(shot), caption: shot.caption };
      const before = shots[shot.at - 1];
      if (shot.at % 5 === 1 && before) {
        add(`${folder(before)}/${number(before)}-edited`, shot, {
          ms: worldMs(before),
          caption: before.caption,
        });
        continue;
      }
      const [stem, twin] = [
        shot.at % 5 === 3 ? `Screenshot_from_Grandma_${number(shot)}` : number(shot),
        shot.at % 5 === 2 ? '(1)' : '',
      ];
      const title = `${stem}${add(`${folder(shot)}/${stem}${twin}`, shot, truth)}`;
      const seconds = String(truth.ms / 1000);
      const name = `${title}.supplemental-metadata`.slice(0, 46);
      (shot.at % 7 === 0 ? late : files).push(
        list(`${folder(shot)}/${name}${twin}.json`, {
          title,
          description: shot.caption,
          creationTime: { timestamp: '1767225600', formatted: '' },
          photoTakenTime: { timestamp: seconds, formatted: '' },
          geoData: { latitude: 0, longitude: 0 },
        }),
      );
    }
    return { files: [...files, ...late], found };
  },

  /** Originals with the dates that the camera wrote. */
  icloud(shots: Shot[]): Shape {
    const { files, found, add } = shape();
    for (const shot of shots)
      add(
        `Photos/IMG_${String(shot.at).padStart(5, '0')}`,
        shot,
        { ms: localMs(shot), caption: '' },
        'own date',
      );
    return { files, found };
  },

  /** Posts and an album, in an account whose language isn't English; some files have no extension. */
  facebook(shots: Shot[]): Shape {
    const { files, found, add } = shape();
    const top = 'your_facebook_activity/posts';
    const album: object[] = [];
    const posts: object[] = [];
    for (const shot of shots) {
      const isInAlbum = shot.at % 4 === 0;
      const stem = `${top}/media/${isInAlbum ? 'HandyUploads_x' : 'your_posts'}/${1000 + shot.at}_n`;
      const ms = worldMs(shot);
      const uri = stem + add(stem, shot, { ms, caption: shot.caption }, undefined, shot.at % 9 === 5);
      const kind = shot.isClip ? 'video_metadata' : 'photo_metadata';
      const media = {
        uri,
        // Every other one was taken long before it was posted.
        creation_timestamp: ms / 1000 + (shot.at % 2) * 86_400,
        media_metadata: {
          [kind]: {
            exif_data: [{ upload_ip: '192.0.2.1', ...(shot.at % 2 && { taken_timestamp: ms / 1000 }) }],
          },
        },
        ...(shot.isClip && { thumbnail: { uri: `https://cdn.example.com/v/${shot.at}_b.jpg?ccb=1-5` } }),
        title: asBytes('Handy-Uploads für alle'),
      };
      if (isInAlbum) album.push({ ...media, description: asBytes(shot.caption) });
      else
        posts.push({
          timestamp: ms / 1000 + 86_400,
          attachments: [{ data: [{ media }] }],
          data: shot.caption ? [{ post: asBytes(shot.caption) }] : [],
          title: asBytes('Anna Berg hat ein neues Foto hinzugefügt.'),
        });
    }
    const lists = [
      list(`${top}/your_posts__check_ins__photos_and_videos_1.json`, posts),
      list(`${top}/album/0.json`, {
        name: asBytes('Handy-Uploads für alle'),
        photos: album,
        description: '',
      }),
    ];
    return { files: [...lists, ...files], found };
  },

  /** Posts, reels and stories; the words stand with the photo or with its post. */
  instagram(shots: Shot[]): Shape {
    const { files, found, add } = shape();
    const top = 'your_instagram_activity/media';
    const lists: Record<'posts_1' | 'reels' | 'stories', object[]> = { posts_1: [], reels: [], stories: [] };
    for (const shot of shots) {
      const kind = shot.isClip ? 'reels' : shot.at % 5 === 0 ? 'stories' : 'posts_1';
      const month = shot.clock.slice(0, 7).replace('-', '');
      const stem = `media/${kind.replace('_1', '')}/${month}/${1000 + shot.at}_n_18`;
      const uri = stem + add(stem, shot, { ms: worldMs(shot), caption: shot.caption });
      const said = asBytes(shot.caption);
      const media = { uri, creation_timestamp: worldMs(shot) / 1000 };
      if (kind === 'stories') lists.stories.push({ ...media, title: said });
      else if (shot.at % 2) lists[kind].push({ media: [{ ...media, title: said }] });
      else
        lists[kind].push({ media: [{ ...media, title: '' }], title: said, creation_timestamp: 1767225600 });
    }
    return {
      files: [
        list(`${top}/posts_1.json`, lists.posts_1),
        list(`${top}/reels.json`, { ig_reels_media: lists.reels }),
        list(`${top}/stories.json`, { ig_stories: lists.stories }),
        ...files,
      ],
      found,
    };
  },

  /** An old backup: some photos have their date within, some in their name, and some only as the file's own. */
  folder(shots: Shot[]): Shape {
    const { files, found, add } = shape();
    for (const shot of shots) {
      const way = shot.at % 3;
      const named = `IMG_${shot.clock.replaceAll(/[-:]/g, '').replace(' ', '_')}`;
      const stem = `${shot.clock.slice(0, 4)}/${way === 1 ? named : `photo ${shot.at}`}`;
      add(stem, shot, { ms: localMs(shot), caption: '' }, way === 0 ? 'own date' : undefined);
    }
    return { files, found };
  },
};

function shape() {
  const files: ExportFile[] = [];
  const found: Record<string, Found> = {};

  /** Adds the photo or clip and answers the extension that it got. */
  function add(
    stem: string,
    shot: Shot,
    truth: Pick<Found, 'ms' | 'caption'>,
    /** The date that the file carries; of photos only the camera's own. */
    date?: Date | 'own date',
    isBare = false,
  ): string {
    const extension = isBare ? '' : shot.isClip ? '.mp4' : '.jpg';
    const created = date === 'own date' ? new Date(localMs(shot)) : date;
    const mark = Buffer.from(`sample ${shot.at}`);
    files.push({
      name: stem + extension,
      clock: shot.clock,
      bytes: (pictures) =>
        shot.isClip
          ? Buffer.concat([mp4Bytes({ created }), box('free', mark)])
          : marked(pictures[shot.at % pictures.length]!, mark, date === 'own date' ? shot.clock : null),
    });
    found[stem + extension] = { ...truth, role: 'photo' };
    return extension;
  }

  return { files, found, add };
}

/** No two photos are the same, whatever they show. */
function marked(jpeg: Buffer, mark: Buffer, clock: string | null): Buffer {
  const dto = clock?.replaceAll('-', ':');
  const exif = dto ? [jpegSegment(0xe1, Buffer.concat([Buffer.from('Exif\0\0'), tiffBytes({ dto })]))] : [];
  return Buffer.concat([jpeg.subarray(0, 2), ...exif, jpegSegment(0xfe, mark), jpeg.subarray(2)]);
}

function list(name: string, content: object): ExportFile {
  return { name, bytes: () => Buffer.from(JSON.stringify(content)) };
}

function idOf({ at }: Shot): string {
  const digits = createHash('sha256').update(`memory ${at}`).digest('hex');
  return digits.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12}).*/, '$1-$2-$3-$4-$5');
}

/** Both networks write each byte of an accented letter as a character. */
function asBytes(text: string): string {
  return Buffer.from(text).toString('latin1');
}

function worldMs({ clock }: Shot): number {
  return Date.parse(`${clock.replace(' ', 'T')}Z`);
}

function localMs({ clock }: Shot): number {
  return Date.parse(clock.replace(' ', 'T'));
}

export function clockOf(ms: number): string {
  return new Date(ms).toISOString().slice(0, 19).replace('T', ' ');
}
