// The sidebar's line about the archive, and the run that brings the family's photo folder into it.

import type { ArchiveProgress } from '../../../shared/bridge/archive';
import { counted, grouped } from '../../../shared/counts';
import { $ } from '../basics';
import { html, render, type Html } from '../markup';
import { state } from '../state';

let subscribed = false;

export async function startArchiver(): Promise<void> {
  const folder = state.config.photoFolder;
  if (!folder) {
    const { count } = await counts();
    if (count) show(html`${counted(count, 'photo')} in your archive`);
    return;
  }
  if (!subscribed) {
    subscribed = true;
    kinhaven.archive.onProgress((progress) => {
      show(lineOf(progress));
      if (progress.phase === 'done') setTimeout(() => void tellCount(), 1500);
    });
  }
  const run = await kinhaven.archive.indexFolder(folder);
  // Tidied away, or on a drive that isn't there.
  if (!run.ok && (await counts()).count) await tellCount();
}

async function counts(): Promise<{ count: number; linked?: number }> {
  const answer = await kinhaven.archive.count();
  return answer.ok ? answer : { count: 0 };
}

/** A parent who reads that photos are safe may delete the folder that they came from. */
async function tellCount(): Promise<void> {
  const { count, linked = 0 } = await counts();
  const safe = (count > linked || !linked) && `${counted(count - linked, 'photo')} safe in your archive`;
  const where = linked === 1 ? 'it is' : 'they are';
  const links = linked > 0 && `${counted(linked, 'photo')} only linked: keep the folder that ${where} in`;
  show(html`${[safe, links].filter(Boolean).join('. ')}`);
}

function lineOf(progress: ArchiveProgress): Html {
  if (progress.phase === 'start') return withBar('archiving your photos...', 0);
  const { phase, done = 0, total, copied } = progress;
  if (phase === 'done')
    return copied ? html`archived ${counted(copied, 'new photo')} ✓` : html`archive up to date ✓`;
  return withBar(
    `archiving ${grouped(done)} / ${grouped(total)}`,
    total ? Math.round((done / total) * 100) : 0,
  );
}

function withBar(words: string, percent: number): Html {
  return html`${words}
    <div class="progress" style="--part: ${percent}%"></div>`;
}

function show(line: Html): void {
  const element = $('archiveStatus');
  if (element) element.hidden = false;
  render(element, line);
}
