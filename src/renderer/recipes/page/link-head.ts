// What a recipe's public page has besides: what messengers show of its link, and a form for small screens. The relay puts
// the page's own address and its photo's in place of the two names in capitals.

import { html, ownMarkup, type Html } from '../../core/markup';

export const PHOTO_ADDRESS = '__SHARE_PHOTO_URL__';

/** A phone shows the columns one above the other, and a photo fills what they leave of the screen. */
const smallScreen = (hasPhoto: boolean): string => `
  @media (max-width: 520px) {
    .ground { padding: 0 !important }
    .recipe { display: flex !important; flex-direction: column; ${hasPhoto ? '' : 'justify-content: center;'}
      width: 100% !important; max-width: 440px !important; min-height: 100vh; min-height: 100svh }
    .columns, .columns tbody, .columns tr { display: block; width: auto !important; margin: 0 !important }
    .column { display: block; width: auto !important }
    .column + .column { margin-top: 10px }
    .line { font-size: 15px !important }
    ul.line { padding-left: 16px !important }
    ol.line { padding-left: 30px !important }
    ol.line:not(:has(> :nth-child(10))) { padding-left: 21px !important }
    .mount { flex: 1; display: flex; min-height: 150px }
    .mount img { flex: 1; min-width: 0; height: auto !important; max-height: none !important }
  }`;

export function linkHead(name: string, famName: string, hasPhoto: boolean): Html {
  const about = `A family recipe from ${famName} — shared with Kinhaven, the private family hub.`;
  return html`<meta property="og:type" content="article" />
    <meta property="og:site_name" content="Kinhaven" />
    <meta property="og:title" content="🍳 ${name}" />
    <meta property="og:description" content="${about}" />
    <meta property="og:url" content="__SHARE_URL__" />
    ${hasPhoto && html`<meta property="og:image" content="${PHOTO_ADDRESS}" />`}
    <meta name="twitter:card" content="${hasPhoto ? 'summary_large_image' : 'summary'}" />
    <link rel="icon" href="${kinhavenSettings.webSite}/icon-192.png" />
    <style>
      ${ownMarkup(smallScreen(hasPhoto))}
    </style>`;
}
