// The three scripts that may run on the export's page. They read its text and press "See exports" or one "Download", and
// answer plain data; nothing that the page says is ever run.

import { PART_NAME_RE } from './destinations';

/** What a script says of the page. */
export type Answer = Readonly<Record<string, unknown>>;

export interface PageScripts {
  readonly LIST: string;
  readonly EXPAND: string;
  /** Presses the "Download" at a place on the page if it belongs to that part, or (`locate`) shows it and says where it is. */
  pressScript(index: number, name: string, mode: 'click' | 'locate'): string | null;
  readonly isPinned: (script: string) => boolean;
}

/** How many "Download" controls are told apart. */
const INDEX_MAX = 999;
const ARGUMENTS = /^\((\d{1,3}),"([^"]+)",[01]\)$/;

export function pageScripts(pageHost: string): PageScripts {
  const inPage = (body: string): string => `(() => {${common(pageHost)}${body}})()`;
  const LIST = inPage(list);
  const EXPAND = inPage(expand);
  const PRESS = `((index, name, locate) => {${common(pageHost)}${press}})`;

  return {
    LIST,
    EXPAND,
    pressScript: (index, name, mode) =>
      isIndex(index) && PART_NAME_RE.test(name)
        ? `${PRESS}(${index},${JSON.stringify(name)},${mode === 'locate' ? 1 : 0})`
        : null,
    isPinned(script) {
      if (script === LIST || script === EXPAND) return true;
      const [, , name = ''] = ARGUMENTS.exec(script.slice(PRESS.length)) ?? [];
      return script.startsWith(PRESS) && PART_NAME_RE.test(name);
    },
  };
}

export function isIndex(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) >= 0 && (value as number) <= INDEX_MAX;
}

/** A control without a part of its own still has its place, so that all places hold when a row changes. */
const common = (pageHost: string): string => String.raw`
  const isOffHost = location.hostname.toLowerCase() !== ${JSON.stringify(pageHost)};
  const flat = (text) => text.replace(/\s+/g, ' ').trim();
  const textOf = (element) => flat(element.innerText || element.textContent || '');
  const controls = [...document.querySelectorAll('a, button, [role="button"], [role="link"]')];
  const downloads = controls.filter((control) => textOf(control) === 'Download');
  const exports = controls.find((control) => /^see exports$/i.test(textOf(control)));
  const asksPassword = document.querySelector('input[type="password"]') !== null;
  function rowOf(control) {
    let around = control.parentElement;
    for (let up = 0; around && up < 5; up++, around = around.parentElement) {
      const text = textOf(around);
      const names = new Set(text.match(/mydata~\d+(?:-\d+)?\.zip/g));
      if (names.size > 0) return names.size === 1 ? { name: [...names][0], text } : null;
    }
    return null;
  }
`;

/** What a page only mentions, in its footer for instance, counts for less than the export that it shows. */
const list = String.raw`
  if (isOffHost) return { state: 'off-host' };
  const isCheck = (frame) => /captcha|challenge/i.test(frame.src + ' ' + frame.title);
  const text = textOf(document.body);
  const isAsked =
    [...document.querySelectorAll('iframe')].some(isCheck) ||
    /are you a robot|verify you are human/i.test(text);
  const mentionsCheck = isAsked || /captcha/i.test(text);
  if (asksPassword || /log-?in/i.test(location.pathname))
    return mentionsCheck ? { state: 'challenge', isAsked: true } : { state: 'signed-out' };
  const rows = [];
  downloads.forEach((control, index) => {
    const { name, text } = rowOf(control) ?? {};
    if (!name || rows.some((row) => row.name === name)) return;
    const [sizeText = null] = /\d+(?:\.\d+)?\s*(?:[GMK]i?B|bytes)\b/i.exec(text) ?? [];
    rows.push({ name, sizeText, index });
  });
  if (rows.length > 0) return { state: 'rows', rows };
  if (exports) return { state: 'collapsed' };
  return mentionsCheck ? { state: 'challenge', isAsked } : { state: 'unknown' };
`;

const expand = `
  if (isOffHost) return { ok: false, why: 'off-host' };
  if (!exports) return { ok: false, why: 'no-button' };
  exports.click();
  return { ok: true };
`;

const press = `
  if (isOffHost) return { ok: false, why: 'off-host' };
  if (asksPassword) return { ok: false, why: 'signed-out' };
  const control = downloads[index];
  if (!control || rowOf(control)?.name !== name) return { ok: false, why: 'no-row' };
  if (!locate) {
    control.click();
    return { ok: true };
  }
  control.scrollIntoView({ behavior: 'instant', block: 'center', inline: 'center' });
  const { x, y, width, height } = control.getBoundingClientRect();
  return { ok: true, x: Math.round(x + width / 2), y: Math.round(y + height / 2) };
`;
