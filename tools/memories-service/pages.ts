// What the service shows a parent: a sign-in, at times a check, and the list of the export's parts.

/** How a "Download" of the list goes to its part. `mouse`: only a press of the mouse itself counts. */
export type Opens = 'here' | 'in a new window' | 'in a frame' | 'mouse';

export interface ExportPage {
  parts: { name: string; size: number }[];
  opens: Opens;
  /** The list shows only once "See exports" was pressed. */
  folded: boolean;
}

export function signInPage(next: string): string {
  return page(
    'Log in',
    `<form method="post" action="/login?next=${encodeURIComponent(next)}">
      <label>Username <input name="username" autocomplete="username"></label>
      <label>Password <input name="password" type="password" autocomplete="current-password"></label>
      <button>Log in</button>
    </form>`,
  );
}

export function checkPage(): string {
  return page(
    'One moment',
    '<iframe title="captcha"></iframe><form method="post" action="/check"><button>I’m a person</button></form>',
  );
}

export function exportPage({ parts, opens, folded }: ExportPage): string {
  const rows = parts.map(
    ({ name, size }, at) =>
      `<li><div><b>${name}</b> <span>${sizeText(size)}</span></div><button data-part="${at}">Download</button></li>`,
  );
  const list = `<ul>${rows.join('')}</ul>`;
  return page(
    'My data',
    `<p>Your memories are ready.</p>
    ${folded ? `<button onclick="this.replaceWith(document.querySelector('template').content)">See exports</button>` : ''}
    ${folded ? `<template>${list}</template>` : list}
    <footer>This page is protected by a captcha.</footer>
    <script>
      const opens = ${JSON.stringify(opens)};
      addEventListener('click', ({ target, isTrusted }) => {
        const { part } = target.dataset;
        if (part === undefined || (opens === 'mouse' && !isTrusted)) return;
        const address = '/v2/download-my-data/part?at=' + part;
        if (opens === 'in a new window') open(address);
        else if (opens === 'in a frame') document.body.append(Object.assign(document.createElement('iframe'), { src: address }));
        else location = address;
      });
    </script>`,
  );
}

function page(title: string, body: string): string {
  return `<!doctype html><meta charset="utf-8"><title>${title}</title>
    <style>body { font: 16px/1.6 system-ui; max-width: 40rem; margin: 3rem auto } li { display: flex; gap: 1rem; margin: .5rem 0 }
    form { display: grid; gap: 1rem; justify-items: start }</style><h1>${title}</h1>${body}`;
}

function sizeText(bytes: number): string {
  if (bytes < 1000) return `${bytes} bytes`;
  const step = Math.min(3, Math.floor(Math.log10(bytes) / 3));
  return `${Number((bytes / 1000 ** step).toFixed(1))} ${['', 'KB', 'MB', 'GB'][step]}`;
}
