// A recipe as a page: for reading, printing, a mail, a public link or a picture. The phones build the same one.

import type { RecipeItem } from '../../../shared/document';
import { html, type Html } from '../../core/markup';
import { familyLabel } from '../../people/family-label';
import { cardStyles } from './card-styles';
import { _rcCardFitDesk } from './fit';
import { linkHead } from './link-head';
import { GOLD, pageOf, siteLink } from './look';
import { _recipeImg, focusOf } from './pictures';
import { _famQrDataUriDesk } from './qr';
import { entriesOf, linesOf } from './text';

/** The column that the card is drawn for; its lengths are of this width. */
const CARD_W = 390;
const SIDE = 20;
/** In a mail the photo is a square. */
export const RC_EMAIL_HERO_H = 338;

export interface CardOptions {
  /** Whose recipe it is. */
  famName?: string;
  /** Builds it at this width, as a sheet of paper. */
  pageW?: number;
  /** Else the photo is as high as the words leave room for. */
  photoH?: number;
  /** In place of the recipe's photo; blank for none. */
  photoSrc?: string;
  /** For a public link. */
  og?: boolean;
}

export function _recipeShareHtmlDesk(item: RecipeItem, options: CardOptions = {}): string {
  const { famName = familyLabel(), pageW, photoSrc = _recipeImg(item.photo), og } = options;
  const name = item.text || 'Recipe';
  const fit = _rcCardFitDesk(item, !!photoSrc);
  const k = pageW ? pageW / CARD_W : 1;
  const px = (length: number): string => `${Math.round(length * fit.d * k * 2) / 2}px`;
  const whole = (length: number): string => `${Math.round(length * k)}px`;
  const at = cardStyles(px, linesOf(item.method).length);

  const photoHeight = (): string => {
    if (options.photoH) return `height: ${whole(options.photoH)}`;
    return fit.full ? `height: auto; max-height: ${whole(fit.photoMax)}` : `height: ${whole(150 * fit.d)}`;
  };
  const { x, y } = focusOf(item);
  const photo = html`<div class="mount" style="${at.mount}">
    <img src="${photoSrc}" alt="" style="${at.photo}; ${photoHeight()}; object-position: ${x}% ${y}%" />
  </div>`;

  // Lists of the markup's own: whoever takes the recipe out of the page again gets its lines without signs and numbers.
  const column = (title: string, text: string | undefined, kind: 'ul' | 'ol'): Html => {
    const lines = entriesOf(text, kind);
    const list = html`${lines.map((line) => html`<li style="${at.item[kind]}"><span style="${at.words}">${line}</span></li>`)}`;
    return html`<td class="column" width="50%" style="${at.column}">
      <div style="${at.label}">${title}</div>
      ${!lines.length && html`<div class="line" style="${at.line}">—</div>`}
      ${
        lines.length > 0 &&
        (kind === 'ul'
          ? html`<ul class="line" style="${at.list.ul}">
              ${list}
            </ul>`
          : html`<ol class="line" style="${at.list.ol}">
              ${list}
            </ol>`)
      }
    </td>`;
  };

  const qr = _famQrDataUriDesk();
  const rule = html`<td><div style="${at.rule}"></div></td>`;
  const card = html`<div
    class="recipe"
    style="${at.card}; width: ${whole(CARD_W)}; padding: ${px(9)} ${whole(SIDE)}"
  >
    <div style="${at.kicker}">A recipe from <span class="whose">${famName}</span></div>
    <h1 style="${at.name}">${name}</h1>
    <table role="presentation" width="100%" cellspacing="0" cellpadding="0" style="${at.ornament}">
      <tr>
        ${rule}
        <td style="${at.star}">✦</td>
        ${rule}
      </tr>
    </table>
    ${photoSrc && photo}
    <table class="columns" role="presentation" style="${at.columns}">
      <tr>
        ${column('🧺 Ingredients', item.ingredients, 'ul')} ${column('👩‍🍳 Method', item.method, 'ol')}
      </tr>
    </table>
    <table role="presentation" width="100%" cellspacing="0" cellpadding="0" style="${at.foot}">
      <tr>
        <td style="${at.footWords}">
          Shared with ❤️ from our family's <b style="color: ${GOLD}">Kinhaven</b> — the private home for a
          family's schedule, recipes, photos and memories.<br />${siteLink()}
        </td>
        ${qr && html`<td style="${at.codeCell}"><img src="${qr}" alt="QR code" style="${at.code}" /></td>`}
      </tr>
    </table>
  </div>`;
  return pageOf(name, { head: og && linkHead(name, famName, !!photoSrc), paper: !!pageW && 'sheet' }, card);
}
