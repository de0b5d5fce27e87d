// Signed links are keys to a family's photos: they live in memory only, and no text that leaves it may hold one.

import type { Settings } from '../../../shared/settings';

/** The text with each link in it cut down to its host. */
export function _srNoUrl(text: string): string {
  // A quotation mark may stand in a link, so only one at its end is left to the text.
  return text.replace(/(?:https?|wss?):\/\/([^\s"<>]*[^\s"'<>])?/gi, (_, link: string = '') => {
    const authority = link.split(/[/\\?#]/, 1)[0]!;
    return `<link to ${authority.slice(authority.lastIndexOf('@') + 1) || '?'}>`;
  });
}

/** "?" for what is no link. */
export function _srHostOf(link: string): string {
  return (URL.canParse(link) && new URL(link).hostname) || '?';
}

/** Whether a link leads through the export service's own pages; its storage is somebody else's. */
export function _srIsSnapHost(
  { snapchat }: { snapchat: Pick<Settings['snapchat'], 'domain'> },
  link: string,
): boolean {
  const host = `.${_srHostOf(link)}`;
  return URL.canParse(link) && new URL(link).protocol === 'https:' && host.endsWith(`.${snapchat.domain}`);
}
