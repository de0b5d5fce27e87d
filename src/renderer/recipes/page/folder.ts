// A whole folder of recipes as one long page.

import type { ListContainer, RecipeItem } from '../../../shared/document';
import { html, lines, type Html } from '../../core/markup';
import { familyLabel } from '../../people/family-label';
import { GOLD, pageOf, PANEL, RULE, siteLink } from './look';
import { _recipeImg } from './pictures';
import { _famQrImgDesk } from './qr';
import { entriesOf } from './text';

/**
 * The width when no pageW is given; max-width in the markup lets the page shrink on a narrower
 * screen.
 */
const WIDTH = 560;
const LABEL = `margin: 16px 0 6px; font-size: 12px; letter-spacing: 2px; text-transform: uppercase; color: ${GOLD}`;
const WORDS = 'margin: 0; font-size: 15px; line-height: 1.8; overflow-wrap: anywhere';

/**
 * Photos go in as whatever address _recipeImg makes of them, so a page that leaves this computer
 * needs items that went through _recipeInlinePhotosDesk first.
 */
export function _recipeFolderShareHtmlDesk(
  folder: ListContainer,
  items: readonly RecipeItem[],
  { famName = familyLabel(), pageW }: { famName?: string; pageW?: number } = {},
): string {
  // A missing and an empty name both fall back, and the result serves as heading and as document
  // title.
  const title = folder.name || 'Our recipes';
  const content = html`<div
    style="box-sizing: border-box; width: ${pageW ?? WIDTH}px; max-width: 100%; margin: 0 auto; padding: 26px 18px; print-color-adjust: exact"
  >
    <div
      style="text-align: center; font-size: 11px; letter-spacing: 3px; text-transform: uppercase; color: ${GOLD}"
    >
      Recipes from <span class="whose">${famName}</span>
    </div>
    <h1
      style="margin: 8px 0 24px; text-align: center; font-size: 30px; line-height: 1.2; font-weight: normal; overflow-wrap: anywhere"
    >
      ${title}
    </h1>
    ${items.map(recipe)}
    ${!items.length && html`<p style="text-align: center">No recipes in this folder yet.</p>`}
    <div
      style="padding-top: 18px; border-top: 1px solid ${RULE}; text-align: center; font-size: 13px; line-height: 1.6"
    >
      Shared with ❤️ from our family's Kinhaven.<br />${siteLink()}<br /><br />${_famQrImgDesk()}
    </div>
  </div>`;
  // With a pageW the page takes the paper styles in their long form: it runs over several sheets,
  // with a margin at each break. Without one, pageOf adds no paper styles.
  return pageOf(title, { paper: !!pageW && 'sheet long' }, content);
}

/**
 * The class "one" is what the paper styles take hold of: they keep a recipe off a page break where
 * they can and hold its photo to 440px. A part without content is left out whole, heading
 * included, where the single card shows a dash.
 */
function recipe({ text, photo, ingredients, method }: RecipeItem): Html {
  const source = _recipeImg(photo);
  // The list draws its own bullets, so typed ones come off here. The method is a paragraph and
  // skips entriesOf: numbers typed before its steps are kept.
  const needed = entriesOf(ingredients, 'ul');
  return html`<div
    class="one"
    style="margin-bottom: 22px; padding: 20px; border: 1px solid ${RULE}; border-radius: 14px; background: ${PANEL}"
  >
    <h2
      style="margin: 0 0 14px; text-align: center; font-size: 23px; line-height: 1.2; font-weight: normal; overflow-wrap: anywhere"
    >
      ${text || 'Recipe'}
    </h2>
    ${source && html`<img src="${source}" alt="" width="100%" style="display: block; width: 100%; border-radius: 10px" />`}
    ${
      needed.length > 0 &&
      html`<div style="${LABEL}">🧺 Ingredients</div>
        <ul style="${WORDS}; padding-left: 20px">
          ${needed.map((line) => html`<li>${line}</li>`)}
        </ul>`
    }
    ${
      method?.trim() &&
      html`<div style="${LABEL}">👩‍🍳 Method</div>
        <p style="${WORDS}">${lines(method.trim())}</p>`
    }
  </div>`;
}
