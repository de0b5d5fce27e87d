// The pictures that an e-mail's layout names on the web. The host fetches them, and the layout is drawn anew with what came:
// the frame that shows it reaches nothing by itself.

import { fewAtOnce } from '../../core/few-at-once';

interface Layout {
  /** Where its pictures are, each once. */
  addresses: string[];
  /** The markup with these pictures; where one is missing, the words that stand for it. */
  fill: (pictures: ReadonlyMap<string, string>) => string;
}

type PictureAt = (address: string) => string | undefined;

interface Place {
  addresses: string[];
  fill: (pictureAt: PictureAt) => void;
}

const PICTURES_MAX = 150;
/** For all of them together, in characters. A large picture that stands in a thousand places would fill any memory. */
const ROOM = 32_000_000;
/** What has come by then shows. The last one may take long. */
const SOON_MS = 2500;

const WEB = /^\s*(?:https?:)?\/\//i;
const IN_STYLE = /url\(\s*(["']?)((?:https?:)?\/\/[^"'()\s]+)\1\s*\)/gi;

/** Calls `draw` at once and again as the pictures come, while somebody `isLooking`. */
export async function drawWithPictures(
  markup: string,
  draw: (markup: string) => void,
  isLooking: () => boolean,
): Promise<void> {
  const { addresses, fill } = readLayout(markup);
  const pictures = new Map<string, string>();
  draw(fill(pictures));
  let drawn = 0;
  let room = ROOM;
  const drawAgain = (): void => {
    if (pictures.size === drawn || !isLooking()) return;
    drawn = pictures.size;
    draw(fill(pictures));
  };
  const soon = setTimeout(drawAgain, SOON_MS);
  await fewAtOnce(addresses, async (address) => {
    const answer = room > 0 && isLooking() && (await kinhaven.email.picture(address).catch(() => null));
    if (!answer || !answer.ok) return;
    pictures.set(address, answer.dataUrl);
    room -= answer.dataUrl.length;
  });
  clearTimeout(soon);
  drawAgain();
}

export function readLayout(markup: string, room = ROOM): Layout {
  const page = new DOMParser().parseFromString(markup, 'text/html');
  chooseOneSize(page);
  const places = [...inAttributes(page), ...inStyles(page)];
  return {
    addresses: [...new Set(places.flatMap(({ addresses }) => addresses))].slice(0, PICTURES_MAX),
    fill(pictures) {
      let left = room;
      const pictureAt: PictureAt = (address) => {
        const picture = pictures.get(address) ?? '';
        if (picture.length > left) return undefined;
        left -= picture.length;
        return picture;
      };
      for (const { fill } of places) fill(pictureAt);
      return page.documentElement.outerHTML;
    },
  };
}

/** A picture may be offered in several sizes: the one for everybody will do. */
function chooseOneSize(page: Document): void {
  for (const source of page.querySelectorAll('picture > source')) source.remove();
  for (const image of page.querySelectorAll('img[srcset]')) {
    const [first = ''] = image.getAttribute('srcset')!.trim().split(/[\s,]/, 1);
    if (!image.hasAttribute('src')) image.setAttribute('src', first);
    image.removeAttribute('srcset');
  }
}

function inAttributes(page: Document): Place[] {
  return ['src', 'background'].flatMap((name) =>
    [...page.querySelectorAll(`[${name}]:not(video, audio, source, iframe, script)`)].flatMap((element) => {
      const address = element.getAttribute(name)!.trim();
      if (!WEB.test(address)) return [];
      const fill = (pictureAt: PictureAt): void => {
        const picture = pictureAt(address);
        if (picture) element.setAttribute(name, picture);
        else element.removeAttribute(name);
      };
      return { addresses: [address], fill };
    }),
  );
}

function inStyles(page: Document): Place[] {
  const place = (css: string, write: (css: string) => void): Place => ({
    addresses: [...css.matchAll(IN_STYLE)].map(([, , address]) => address!),
    fill: (pictureAt) =>
      write(css.replace(IN_STYLE, (_, _mark, address: string) => `url("${pictureAt(address) ?? ''}")`)),
  });
  return [
    ...[...page.querySelectorAll('style')].map((sheet) =>
      place(sheet.textContent, (css) => void (sheet.textContent = css)),
    ),
    ...[...page.querySelectorAll('[style]')].map((element) =>
      place(element.getAttribute('style')!, (css) => element.setAttribute('style', css)),
    ),
  ];
}
