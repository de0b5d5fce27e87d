// The code on every page that leaves the family: it leads to the product's web site.

import QRCode from 'qrcode';
import { html, type Html } from '../../core/markup';
import { siteHost } from './text';

const QUIET_CELLS = 2;

/** A PNG as a data URL; blank when it can't be drawn: a page without the code is better than one with an empty square. */
export function _famQrDataUriDesk(cell = 5): string {
  try {
    const { modules } = QRCode.create(kinhavenSettings.webSite, { errorCorrectionLevel: 'M' });
    const canvas = document.createElement('canvas');
    canvas.width = canvas.height = (modules.size + 2 * QUIET_CELLS) * cell;
    const context = canvas.getContext('2d')!;
    context.fillStyle = '#fff';
    context.fillRect(0, 0, canvas.width, canvas.height);
    context.fillStyle = '#33261a';
    for (let row = 0; row < modules.size; row++)
      for (let column = 0; column < modules.size; column++)
        if (modules.get(row, column))
          context.fillRect((column + QUIET_CELLS) * cell, (row + QUIET_CELLS) * cell, cell, cell);
    return canvas.toDataURL('image/png');
  } catch {
    return '';
  }
}

export function _famQrImgDesk(): Html | null {
  const source = _famQrDataUriDesk(3);
  if (!source) return null;
  return html`<img
    src="${source}"
    alt="QR code for ${siteHost()}"
    width="96"
    height="96"
    style="image-rendering: pixelated; border-radius: 10px; background: #fff; padding: 5px; border: 1px solid #dcc796"
  />`;
}
