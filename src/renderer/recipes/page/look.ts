// What the pages of recipes are drawn with. They go through mail programs and printers, so every element carries its own
// style, and what stands side by side stands in a table.

import { html, ownMarkup, type Html } from '../../core/markup';
import { siteHost } from './text';

/** An A4 sheet at 96 dots an inch. */
export const RCD_PAGE_W = 794;
export const RCD_PAGE_H = 1123;
/** What a page is built at for preview and print. */
export const RCD_PAGE_CONTENT_W = 700;
/** One pixel more would print an empty second sheet. */
export const SHEET_H = RCD_PAGE_H - 1;

const GROUND = '#f6eedf';
export const PANEL = '#fdf8ec';
export const TEXT = '#33261a';
export const GOLD = '#7a5a18';
export const RULE = '#dcc796';
const FACE = "Georgia, 'Times New Roman', serif";

/**
 * On paper the ground is the paper's own, and the margin gives way where a printer sets a line or two more. What doesn't fit
 * one sheet needs a margin at each break.
 */
const PAPER = `
  @page { size: A4; margin: 0 }
  @page long { size: A4; margin: 12mm 0 }
  .sheet { display: flex; flex-direction: column; justify-content: center; box-sizing: border-box; min-height: ${SHEET_H}px; padding: 38px 0 }
  .sheet.long { display: block; page: long }
  .sheet:not(.long) > .recipe, .one { break-inside: avoid }
  .one img { max-height: 440px; object-fit: cover }
  @media print { .ground { background: none !important } .sheet { padding: 10px 0 } .sheet.long { padding: 0 } }`;

export interface PageOptions {
  head?: Html | false | undefined;
  /** For paper: it fills one sheet, or runs over several. */
  paper?: 'sheet' | 'sheet long' | false;
}

/** In one line: a break in the markup would read as one of the recipe's. */
export function pageOf(title: string, { head, paper }: PageOptions, content: Html): string {
  return html`<!doctype html>
    <html lang="en">
      <head>
        <meta charset="utf-8" />
        <meta name="viewport" content="width=device-width, initial-scale=1" />
        <title>${title} · Kinhaven</title>
        ${head}
        ${
          paper &&
          html`<style>
            ${ownMarkup(PAPER)}
          </style>`
        }
      </head>
      <body class="ground" style="margin: 0; background: ${GROUND}">
        <div
          class="ground ${paper}"
          style="background: ${GROUND}; ${!paper && 'padding: 14px 0;'} color: ${TEXT}; font-family: ${FACE}"
        >
          ${content}
        </div>
      </body>
    </html>`.markup.replace(/\s*\n\s*/g, ' ');
}

export function siteLink(): Html {
  return html`<a href="${kinhavenSettings.webSite}" target="_blank" style="color: ${GOLD}; font-weight: bold"
    >Start your own at ${siteHost()}</a
  >`;
}
