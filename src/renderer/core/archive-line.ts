// The sidebar's line about the archive, and the run that copies the family's photo folder into it.

import type { Result } from '../../shared/result';
import { $ } from './basics';
import { html, render, type Html } from './markup';
import { state } from './state';

interface Archive {
  count(): Promise<Result<{ count: number }>>;
  indexFolder(folder: string): Promise<Result>;
  onProgress(callback: (progress: Progress) => void): void;
}

interface Progress {
  phase: 'start' | 'progress' | 'done';
  done?: number;
  total?: number;
  copied?: number;
}

let subscribed = false;

export async function startArchiver(): Promise<void> {
  const archive = kinhaven.archive as Partial<Archive>;
  const folder = state.config.photoFolder;
  const held = await count(archive);
  if (!folder) {
    if (held) show(html`${written(held)} photos in your archive`);
    return;
  }
  if (!subscribed && archive.onProgress) {
    subscribed = true;
    archive.onProgress((progress) => {
      show(lineOf(progress));
      if (progress.phase === 'done') setTimeout(() => void tellCount(archive), 1500);
    });
  }
  await archive.indexFolder?.(folder);
}

async function count(archive: Partial<Archive>): Promise<number> {
  const answer = await archive.count?.();
  return answer?.ok ? answer.count : 0;
}

async function tellCount(archive: Partial<Archive>): Promise<void> {
  show(html`${written(await count(archive))} photos safe in your archive`);
}

function lineOf({ phase, done = 0, total = 0, copied = 0 }: Progress): Html {
  if (phase === 'done')
    return copied ? html`archived ${written(copied)} new photos ✓` : html`archive up to date ✓`;
  const part = phase === 'progress' && total ? Math.round((done / total) * 100) : 0;
  const words =
    phase === 'start' ? 'archiving your photos...' : `archiving ${written(done)} / ${written(total)}`;
  return html`${words}
    <div class="progress" style="--part: ${part}%"></div>`;
}

function show(line: Html): void {
  const element = $('archiveStatus');
  if (element) element.hidden = false;
  render(element, line);
}

function written(number: number): string {
  return number.toLocaleString('en-AU');
}
