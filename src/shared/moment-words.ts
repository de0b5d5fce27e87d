// What a family wrote about a moment, and what that makes of it.

import type { Moment } from './document';

const pictures = /\.(jpe?g|jfif|png|gif|webp|avif|bmp|hei[cf]|tiff?|dng)$/i;

/** Records of other devices may hold anything there. */
export function wordsOf({ text }: Pick<Moment, 'text'>): string {
  return String(text ?? '').trim();
}

export function hasWords(moment: Moment): boolean {
  return !!wordsOf(moment);
}

/** Whether it has no words and never had any: a parent may have taken them away. */
export function isUnwritten(moment: Pick<Moment, 'text' | 'editedTs' | '_at'>): boolean {
  return !moment.text && !moment.editedTs && !moment._at?.['text'];
}

/** Moments also hold documents in their photo field. */
export function isPicture(path: string): boolean {
  return /^(data:image\/|blob:)/i.test(path) || pictures.test(path);
}

/** The one answer to this question: each photo with words goes into one issue at most. */
export function isNewsletterReady(moment: Moment): boolean {
  return (
    !!moment.photo &&
    !moment.newsletterPublished &&
    !moment.newsletterExclude &&
    !moment.folderOnly &&
    hasWords(moment)
  );
}

/** A photo that is here and that nobody has said anything about. */
export function isWordless(moment: Moment): boolean {
  const { photo } = moment;
  return typeof photo === 'string' && !hasWords(moment) && isPicture(photo);
}

/** Who may see such a moment depends on what the family shares of a child's health. */
export function isOfHealth({ type = '', folderId }: Pick<Moment, 'type' | 'folderId'>): boolean {
  return folderId === 'health' || ['medicine', 'health', 'health-note', 'health-record'].includes(type);
}
