// What the lists in the exports of Snapchat, Facebook and Instagram say of each photo: its time, its words and its name.
// Only keys that are known to tell when a photo was taken or posted are read.

import { asText } from '../../shared/ops-reducer/foreign';
import { clamp, epochMs } from '../archive/taken-date';

export type ExportSource = 'snapchat' | 'facebook' | 'instagram';
export type MediaType = 'image' | 'video';

/** One photo or video that a list tells of. */
export interface ExportRow {
  /** The path of the file, as the list names it. */
  uri: string | null;
  /** What Snapchat may have named the file by: ids from the download link, the likeliest first. */
  snapIds: string[];
  timeMs: number | null;
  caption: string;
  mediaType: MediaType | null;
  /** What the list itself says, to show a parent which entry is meant. */
  raw: string;
}

type Clock = () => number;
type Fields = Record<string, unknown>;

/** A caption longer than this is a story, and no card has room for it. */
const CAPTION_LENGTH = 300;
/** Exports nest a handful of levels; what goes deeper was made to break its reader. */
const MAX_DEPTH = 200;

/** Titles that Facebook gives by itself. */
const AUTO_ALBUMS = new Set([
  'timeline photos',
  'mobile uploads',
  'ios photos',
  'android photos',
  'profile pictures',
  'cover photos',
  'instagram photos',
  'untitled album',
]);

/** The file bears the `mid`, where the link has one. */
const SNAP_IDS = ['[?&]mid=', '[?&]sid=', '/'].map(
  (before) => new RegExp(`${before}([\\da-f]{8}(?:-[\\da-f]{4}){3}-[\\da-f]{12})`, 'i'),
);
/** An address on the web, or the subtitles of a clip. */
const NO_MEDIA = /^[a-z][a-z\d+.-]*:\/\/|\.(?:srt|vtt)$/i;
/** What Instagram calls the words of a post in the languages of its accounts. */
const CAPTION_LABEL =
  /^(?:caption|bildunterschrift|billedtekst|bildetekst|bildtext|kuvateksti|bijschrift|l[ée]gende|legenda|didascalia|pie de foto|podpis)$/i;

/** Every photo and video in a parsed list. Throws when it is nested beyond reason. */
export function readRows(list: unknown, source: ExportSource, now: Clock = Date.now): ExportRow[] {
  /** Facebook fills them in by itself: the name of an album, or what somebody did. */
  const hasOwnTitles = source !== 'facebook';
  const rows: ExportRow[] = [];

  function walk(value: unknown, post: Post, depth: number): void {
    if (typeof value !== 'object' || value === null) return;
    if (depth > MAX_DEPTH) throw new RangeError('The list is nested too deeply.');
    if (Array.isArray(value)) {
      for (const element of value) walk(element, post, depth + 1);
      return;
    }
    const record = value as Fields;
    const uri = asText(record.uri) || asText(record.path);
    const links = [asText(record['Download Link']), asText(record['Media Download Url'])];
    const link = links.find(Boolean) ?? '';
    if (uri && !NO_MEDIA.test(uri))
      rows.push({
        uri,
        snapIds: [],
        timeMs: rowTimeMs(record, now) ?? post.timeMs,
        caption: rowCaption(record, post.text, hasOwnTitles),
        mediaType: null,
        raw: uri,
      });
    else if (!uri && (link || record.Date))
      rows.push({
        uri: null,
        snapIds: SNAP_IDS.flatMap((pattern) => pattern.exec(links.join(' '))?.[1]?.toLowerCase() ?? []),
        timeMs: rowTimeMs(record, now),
        caption: '',
        mediaType: snapMediaType(record['Media Type']),
        raw: link || asText(record.Date),
      });

    const inner = postOf(record, uri !== '', hasOwnTitles, post, now);
    for (const child of Object.values(record)) walk(child, inner, depth + 1);
  }

  walk(list, { text: '', timeMs: null }, 0);
  return rows;
}

/** When a photo was taken, else posted. */
export function rowTimeMs(record: Fields, now: Clock = Date.now): number | null {
  const media = fields(record.media_metadata);
  const block = fields(media.photo_metadata ?? media.video_metadata);
  for (const exif of Array.isArray(block.exif_data) ? block.exif_data : [block]) {
    const taken = epochMs(fields(exif).taken_timestamp, now);
    if (taken !== null) return taken;
  }
  return (
    snapDateMs(record.Date, now) ??
    isoUtcMs(record.taken_at, now) ??
    epochMs(record.taken_at, now) ??
    epochMs(record.creation_timestamp, now)
  );
}

/** `2023-07-14 09:15:33 UTC`, as Snapchat writes it. */
export function snapDateMs(value: unknown, now: Clock = Date.now): number | null {
  const parts = /^(\d{4}-\d\d-\d\d)[ T](\d\d:\d\d:\d\d)(?:\s*UTC)?$/.exec(asText(value).trim());
  return parts && clamp(Date.parse(`${parts[1]}T${parts[2]}Z`), now);
}

/** A time without a zone is the service's, never this computer's. */
export function isoUtcMs(value: unknown, now: Clock = Date.now): number | null {
  const written = asText(value).trim();
  if (!/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d/.test(written)) return null;
  return clamp(Date.parse(/(?:Z|[+-]\d\d:?\d\d)$/.test(written) ? written : `${written}Z`), now);
}

export function snapMediaType(value: unknown): MediaType | null {
  const kind = asText(value).trim().toLowerCase();
  return kind === 'image' || kind === 'photo' ? 'image' : kind === 'video' ? 'video' : null;
}

/** Facebook and Instagram write each byte of an accented letter as a character of its own. */
export function fixMojibake(written: string): string {
  if (!/[\u00c2-\u00f4][\u0080-\u00bf]/.test(written)) return written;
  const bytes = Buffer.from(written, 'latin1');
  // A character that is no byte shows that the rest isn't made of bytes either.
  if (bytes.toString('latin1') !== written) return written;
  const repaired = bytes.toString('utf8');
  return repaired.includes('\ufffd') ? written : repaired;
}

/** The post around a photo, which speaks for it when it has no words or time of its own. */
interface Post {
  text: string;
  timeMs: number | null;
}

function postOf(record: Fields, isMedia: boolean, hasOwnTitles: boolean, outer: Post, now: Clock): Post {
  const [data, labels] = [record.data, record.label_values].map((list) =>
    Array.isArray(list) ? list.map(fields) : null,
  );
  const said = [
    ...(data ?? []).map(({ post }) => asText(post)),
    ...(labels ?? []).map(({ label, value }) =>
      CAPTION_LABEL.test(fixMojibake(asText(label)).trim()) ? asText(value) : '',
    ),
  ];
  const post = { text: said.find((words) => words.trim()) ?? outer.text, timeMs: outer.timeMs };
  if (isMedia) return post;
  if (hasOwnTitles) post.text ||= ownWords(record.title);
  const isPost = data || labels || Array.isArray(record.attachments);
  post.timeMs =
    epochMs(record.creation_timestamp, now) ??
    (isPost ? epochMs(record.timestamp, now) : null) ??
    epochMs(labels?.find((each) => each.timestamp_value)?.timestamp_value, now) ??
    outer.timeMs;
  return post;
}

function rowCaption(record: Fields, post: string, hasOwnTitles: boolean): string {
  const own = [record.description, record.caption, hasOwnTitles && record.title]
    .map((said) => ownWords(said) || asText(fields(said).text).trim())
    .find(Boolean);
  const caption = own ?? post.trim();
  if (/^[\w-]+\.[a-z\d]{2,5}$/i.test(caption)) return '';
  // The cut may fall into the middle of an emoji.
  return fixMojibake(caption)
    .slice(0, CAPTION_LENGTH)
    .replace(/[\ud800-\udbff]$/, '');
}

/** Trimmed text that a person wrote, else nothing. */
function ownWords(value: unknown): string {
  const said = asText(value).trim();
  return AUTO_ALBUMS.has(said.toLowerCase()) ? '' : said;
}

function fields(value: unknown): Fields {
  return typeof value === 'object' && value !== null ? (value as Fields) : {};
}
