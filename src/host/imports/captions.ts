// The words on the transparent pictures that lay over photos. They are kept beside their photos, so that what a computer
// can't read today it tries again at every start.

import { existsSync, readdirSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename, dirname, join, parse } from 'node:path';
import type { FilledCaption, importData } from '../../shared/bridge/import-data';
import type { Handlers } from '../../shared/bridge/table';
import { overlayStem } from '../archive/places';
import { attempt } from '../core/failures';
import type { Ocr } from '../documents/ocr';
import type { ImportEntry, ImportIndexFile } from './import-index';
import { hasAlpha } from './import-pairing';

export interface OverlayWords {
  /** False when the picture couldn't be read at all. */
  ok: boolean;
  caption: string;
  /** It was read exactly and has no words. */
  wordless: boolean;
}

export type ReadOverlay = (path: string) => Promise<OverlayWords>;

const CAPTION_LENGTH = 300;
/** When so many fail one after the other, text recognition itself doesn't work. */
const FAILURES = 3;

export function overlayReader({ _ocrImage }: Pick<Ocr, '_ocrImage'>): ReadOverlay {
  return async (path) => {
    try {
      const read = await _ocrImage(await readFile(path), basename(path));
      const caption = _tidyOverlayCaption(read.text);
      return { ok: read.ok, caption, wordless: read.ok && !read.fast && !caption };
    } catch {
      return { ok: false, caption: '', wordless: false };
    }
  };
}

/** The words as one line; blank for a stray mark that was taken for a letter. */
export function _tidyOverlayCaption(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim();
  const hasWords = line.length >= 2 && /[A-Za-z0-9\u00c0-\u024f\u0400-\u04ff\u4e00-\u9fff]/.test(line);
  // The cut may fall into the middle of an emoji.
  return hasWords ? line.slice(0, CAPTION_LENGTH).replace(/[\ud800-\udbff]$/, '') : '';
}

export function rereadChannel(
  { _loadImportIndex, _saveImportIndex }: ImportIndexFile,
  readOverlay: ReadOverlay,
): Pick<Handlers<typeof importData>, 'import:reread-captions'> {
  let isRunning = false;

  async function reread() {
    const captionFilled: FilledCaption[] = [];
    const learnt = new Map<string, Partial<ImportEntry>>();
    const counts = { tried: 0, captionsRead: 0, captionsUnread: 0, stoppedEarly: false };
    let failures = 0;
    for (const { hash, dest, overlay } of unread(_loadImportIndex().index)) {
      counts.tried++;
      const { ok, caption, wordless } = await readOverlay(overlay);
      if (!ok) {
        counts.captionsUnread++;
        counts.stoppedEarly = ++failures === FAILURES;
        if (counts.stoppedEarly) break;
        continue;
      }
      failures = 0;
      if (caption) {
        counts.captionsRead++;
        captionFilled.push({ path: dest, caption, captionFrom: 'ocr' });
        learnt.set(hash, { caption });
      } else if (wordless) learnt.set(hash, { wordless });
    }
    if (learnt.size) keep(learnt);
    return { ...counts, ...(captionFilled.length && { captionFilled }) };
  }

  /** An import may have saved the index meanwhile, so it's read anew and saved without a wait in between. */
  function keep(learnt: ReadonlyMap<string, Partial<ImportEntry>>): void {
    const { index } = _loadImportIndex();
    for (const [hash, words] of learnt) {
      const entry = index.get(hash);
      if (entry && !entry.caption) Object.assign(entry, words);
    }
    _saveImportIndex(index);
  }

  return {
    async 'import:reread-captions'() {
      if (isRunning) return { ok: true, running: true };
      isRunning = true;
      try {
        return await attempt(reread);
      } finally {
        isRunning = false;
      }
    },
  };
}

/** The photos without words that have an overlay nobody could read yet. */
function* unread(index: Iterable<[string, ImportEntry | null]>) {
  const folders = new Map<string, Map<string, string[]>>();
  for (const [hash, entry] of index) {
    if (!entry?.dest || entry.caption || entry.wordless) continue;
    const { dest } = entry;
    const folder = dirname(dest);
    const overlays = folders.get(folder) ?? overlaysIn(folder);
    folders.set(folder, overlays);
    // A photo may bear such a name too; only an overlay is transparent.
    const overlay = overlays.get(overlayStem(dest))?.find((path) => hasAlpha(path) === true);
    if (overlay && existsSync(dest)) yield { hash, dest, overlay };
  }
}

/** By their stems. A folder that can't be listed has none. */
function overlaysIn(folder: string): Map<string, string[]> {
  const found = new Map<string, string[]>();
  let names: string[] = [];
  try {
    names = readdirSync(folder).filter((name) => name.includes('-overlay'));
  } catch {
    // Its drive may be away.
  }
  for (const name of names) {
    const stem = name.endsWith('-overlay') ? name : parse(name).name;
    found.set(stem, [...(found.get(stem) ?? []), join(folder, name)]);
  }
  return found;
}
