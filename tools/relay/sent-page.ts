// A mail that the family has sent, as a page that shows it the way its receivers' mail programs do.
import { extname } from 'node:path';
import type { SentMail } from './state';

const TYPES: Record<string, string> = {
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.png': 'image/png',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.pdf': 'application/pdf',
};

export function sentPage(mail: SentMail): string {
  const { subject, fromName, to, at, html, text, attachments } = mail;
  const sources = new Map(attachments.map((each) => [each.contentId ?? '', dataUrl(each)]));
  const apart = attachments.filter(({ contentId }) => !contentId || !html.includes(`cid:${contentId}`));
  const links = apart.map(
    (each) =>
      `<a download="${escaped(each.filename)}" href="${dataUrl(each)}">📎 ${escaped(each.filename)}</a> `,
  );
  const body = html
    ? `<iframe sandbox srcdoc="${escaped(withPictures(html, sources))}"></iframe>`
    : `<pre>${escaped(text)}</pre>`;
  return `<!doctype html><html lang="en"><meta charset="utf-8"><title>${escaped(subject)}</title>
<style>
  body { margin: 0; display: flex; flex-direction: column; height: 100vh; font: 15px/1.5 system-ui, sans-serif }
  header, details { padding: 12px 20px; background: #f4f3f1 }
  h1 { margin: 0 0 4px; font-size: 20px }
  iframe { flex: 1; border: 0 }
  pre { white-space: pre-wrap; padding: 0 20px }
</style>
<header><h1>${escaped(subject)}</h1>${escaped(fromName)} to ${escaped(to.join(', '))}, ${new Date(at).toLocaleString('en-AU')}<br>${links.join('')}</header>
${body}
${html && text ? `<details><summary>For programs that show only text</summary><pre>${escaped(text)}</pre></details>` : ''}
`;
}

/** Mail programs show what is attached and what lies on the web; pictures written into the markup or on a disk they drop. */
function withPictures(html: string, attached: Map<string, string>): string {
  return html.replace(
    /(\ssrc\s*=\s*)(["'])(.*?)\2/gis,
    (all, start: string, quote: string, source: string) => {
      if (/^https?:/i.test(source)) return all;
      const found = /^cid:/i.test(source) && attached.get(source.slice(4));
      return `${start}${quote}${found || ''}${quote}`;
    },
  );
}

function dataUrl({ filename, content }: SentMail['attachments'][number]): string {
  const type = TYPES[extname(filename).toLowerCase()] ?? 'application/octet-stream';
  return `data:${type};base64,${content.replace(/[^A-Za-z0-9+/=]/g, '')}`;
}

function escaped(text: string): string {
  return text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`);
}
