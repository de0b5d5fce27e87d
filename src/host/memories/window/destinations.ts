// Where the window may go, and what of all that it is offered for download is a part of an export.

import type { Settings } from '../../../shared/settings';

export interface Destinations {
  /** The one host whose pages are read and pressed on. */
  readonly PAGE_HOST: string;
  readonly START_URL: string;
  /** Whether the window itself may show an address; its frames aren't asked. */
  readonly navAllowed: (url: string) => boolean;
  /** Whether an address is one of the storage that serves the parts. */
  readonly isStorage: (url: string) => boolean;
  /** `stub`: the storage's own words on a link that has expired, whatever their file is called. */
  readonly classify: (file: { name: string; mime: string; url: string }) => 'zip' | 'stub' | null;
}

/** A part's own name, without what a browser adds to a second copy. The first part of an export has no number. */
export const PART_NAME_RE = /^mydata~\d{1,20}(?:-\d{1,3})?\.zip$/;

const ZIP_TYPES = ['application/zip', 'application/x-zip-compressed', 'application/x-zip', 'multipart/x-zip'];
const ANY_TYPES = ['application/octet-stream', 'binary/octet-stream'];
const XML_TYPES = ['application/xml', 'text/xml'];

export function destinationsOf({ accountHost, pageHosts, storageHost }: Settings['snapchat']): Destinations {
  const START_URL = `https://${accountHost}/v2/download-my-data`;
  const PAGE_HOST = new URL(START_URL).hostname;
  const ALLOW_HOSTS = new Set([PAGE_HOST, ...pageHosts]);
  const isStorage = (url: string): boolean => `.${hostOf(url) ?? ''}`.endsWith(`.${storageHost}`);
  return {
    PAGE_HOST,
    START_URL,
    isStorage,
    navAllowed: (url) => ALLOW_HOSTS.has(hostOf(url) ?? '') || isStorage(url),
    classify({ name, mime, url }) {
      const type = mime.toLowerCase().split(';', 1)[0]!.trim();
      if (XML_TYPES.includes(type) && isStorage(url)) return 'stub';
      if (/\.zip$/i.test(name) || ZIP_TYPES.includes(type)) return 'zip';
      return ANY_TYPES.includes(type) && isStorage(url) ? 'zip' : null;
    },
  };
}

/** Null for whatever isn't an https address. */
export function hostOf(url: string): string | null {
  if (!URL.canParse(url)) return null;
  const { protocol, hostname } = new URL(url);
  return protocol === 'https:' ? hostname : null;
}
