// Small pictures of recipes in the view. A photo may be megabytes of text inside its record, too much to write into the
// markup at each drawing: it is handed to the browser once, and then goes by a short address.

import type { RecipeItem } from '../../shared/document';
import { _recipeImg } from './page/pictures';

/** By the recipe's id: its record is another one after each change from elsewhere. */
const known = new Map<string, { photo: string; address: string }>();

export function thumbOf({ id, photo: held }: RecipeItem): string {
  const photo = _recipeImg(held);
  if (!photo.startsWith('data:')) return photo;
  const shown = known.get(id);
  if (shown?.photo === photo) return shown.address;
  if (shown) URL.revokeObjectURL(shown.address);
  const address = addressOf(photo);
  known.set(id, { photo, address });
  return address;
}

function addressOf(dataUrl: string): string {
  const [, type = '', content = ''] = /^data:([^;,]*);base64,(.*)$/s.exec(dataUrl) ?? [];
  try {
    const bytes = Uint8Array.from(atob(content), (sign) => sign.charCodeAt(0));
    return content && URL.createObjectURL(new Blob([bytes], { type }));
  } catch {
    return '';
  }
}
