// How a recipe's card looks, as styles for its elements.

import { GOLD, PANEL, RULE, TEXT } from './look';

/** `px` gives a length of the card as its fit and the page's width make it; the numbers of ten `steps` need more room. */
export function cardStyles(px: (length: number) => string, steps: number) {
  const label = `font-size: ${px(10.5)}; text-transform: uppercase; color: ${GOLD}`;
  const framed = `border: 1px solid ${RULE}`;
  const line = `font-size: ${px(13)}; line-height: 1.26; overflow-wrap: anywhere; text-wrap: pretty`;
  const sign = `color: ${GOLD}; font-weight: bold`;
  return {
    card: `box-sizing: border-box; max-width: 100%; margin: 0 auto; print-color-adjust: exact`,
    kicker: `text-align: center; letter-spacing: 2.5px; ${label}`,
    name: `margin: ${px(4)} 0 0; text-align: center; font-size: ${px(24)}; line-height: 1.15; font-weight: normal; overflow-wrap: anywhere; text-wrap: balance`,
    ornament: `margin: ${px(3)} 0 ${px(7)}; color: ${GOLD}; font-size: ${px(11)}; line-height: 1`,
    star: `width: ${px(30)}; text-align: center`,
    rule: `border-top: 1px solid ${RULE}; font-size: 0`,
    mount: `margin-bottom: ${px(13)}; padding: ${px(5)}; ${framed}; border-radius: ${px(14)}; background: #fff`,
    photo: `display: block; width: 100%; object-fit: cover; border-radius: ${px(9)}`,
    // The spaces at its outer edges stand beyond the card's, so that the columns line up with the photo.
    columns: `table-layout: fixed; width: calc(100% + ${px(22)}); margin: 0 -${px(11)}; border-collapse: separate; border-spacing: ${px(11)} 0`,
    column: `vertical-align: top; padding: ${px(10)} ${px(11)}; ${framed}; border-radius: 12px; background: ${PANEL}`,
    label: `margin-bottom: ${px(6)}; letter-spacing: 1.5px; ${label}`,
    line,
    list: {
      ul: `${line}; margin: 0; padding: 0 0 0 ${px(11)}`,
      ol: `${line}; margin: 0; padding: 0 0 0 ${px(steps > 9 ? 24 : 18)}`,
    },
    item: { ul: `margin-bottom: ${px(4)}; ${sign}`, ol: `margin-bottom: ${px(5)}; ${sign}` },
    words: `color: ${TEXT}; font-weight: normal`,
    foot: `margin-top: ${px(10)}; border-top: 1px solid ${RULE}; font-size: ${px(10.5)}; line-height: 1.4`,
    footWords: `padding: ${px(8)} 0 0`,
    codeCell: `width: ${px(64)}; padding: ${px(8)} 0 0`,
    code: `display: block; margin-left: auto; box-sizing: border-box; width: ${px(58)}; height: ${px(58)}; padding: 4px; ${framed}; border-radius: 9px; background: #fff`,
  };
}
