// What an issue of the newsletter holds, and where each of its moments stands on the page.

import type { NewsletterItem } from '../../shared/document';
import { writeDate } from '../core/dates';

/** Everything that the finished page shows. */
export interface Issue {
  title: string;
  /** English name. */
  month?: string;
  year?: number | string;
  items: readonly IssueItem[];
  /** The code that leads friends to the web site, as a data URL or by its name in a mail; blank for none. */
  qr: string;
  code: string;
  /** The family's own address; blank before it has one. */
  commentTo: string;
}

export interface IssueItem extends NewsletterItem {
  /** Where a photo travels beside the page, as in a mail: its name there. */
  imgCids?: readonly string[];
}

export function photosOf({ img, imgs }: NewsletterItem): readonly string[] {
  if (imgs?.length) return imgs;
  return img ? [img] : [];
}

/** The left column and the right one, each item with its place in the issue. */
export function nlColumnSplit<T>(items: readonly T[]): [left: [T, number][], right: [T, number][]] {
  const all = items.map((item, i): [T, number] => [item, i]);
  const half = Math.ceil(all.length / 2);
  return [all.slice(0, half), all.slice(half)];
}

/** "Theo · 4 December". The unseen mark keeps the day's number behind a name that is written from the right. */
export function labelOf({ kid, when }: NewsletterItem): string {
  return [kid && `${kid}\u200e`, writeDate(when ?? '', { day: 'numeric', month: 'long' })]
    .filter(Boolean)
    .join(' · ');
}

/** "December 2026" */
export function monthOf({ month, year }: Pick<Issue, 'month' | 'year'>): string {
  return [month, year].filter(Boolean).join(' ');
}

export function subjectOf(issue: Pick<Issue, 'title' | 'month' | 'year'>): string {
  return [issue.title, monthOf(issue)].filter(Boolean).join(' — ');
}
