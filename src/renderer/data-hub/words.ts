// Counts and sizes as the data hub writes them.

import { grouped } from '../../shared/counts';
import { html, type Html, type Value } from '../core/markup';

/** "1 photo", "1,204 photos", with the number in bold. */
export function counted(count: number, noun: string): Html {
  return html`<b>${grouped(count)}</b> ${pluralOf(count, noun)}`;
}

export function pluralOf(count: number, noun: string): string {
  return count === 1 ? noun : `${noun}s`;
}

/** How file managers word a size: in thousands, and nothing for what has none. */
export function sizeOf(bytes: number): string {
  if (bytes >= 1e9) return `${(bytes / 1e9).toFixed(1)} GB`;
  if (bytes >= 1e6) return `${Math.round(bytes / 1e6)} MB`;
  return bytes > 0 ? `${Math.round(bytes / 1e3)} KB` : '';
}

/** Those that there are, with something between them. */
export function joined(parts: readonly Value[], between = ' · '): Html {
  const there = parts.filter(Boolean);
  return html`${there.map((part, at) => html`${at > 0 && between}${part}`)}`;
}

/** A reason as the end of a sentence; the host's are whole sentences already. */
export function ending(error: string | undefined): string {
  return `${error?.replace(/\.$/, '') || 'unknown error'}.`;
}

/** What a file or folder is called. */
export function nameOf(path: string): string {
  return path.replace(/^.*[/\\]/, '');
}

/** What long work is doing, read out as it changes. */
export function now(words: string): Html {
  return html`<p class="now" role="status">${words}</p>`;
}

/** `far`: the same in words, for whoever hears the page. */
export function progressBar(name: string, percent: number, { far = '', isDone = false } = {}): Html {
  return html`<div
    class="progress ${isDone && 'done'}"
    role="progressbar"
    aria-label="${name}"
    aria-valuenow="${percent}"
    ${far && html`aria-valuetext="${far}"`}
    style="--part: ${percent}%"
  ></div>`;
}
