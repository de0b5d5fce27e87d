// Small pictures of recipes in the view. A photo may be megabytes of text inside its record, too much to write into the
// markup at each drawing: it is handed to the browser once, and then goes by a short address.

import type { RecipeItem } from '../../shared/document';
import { _recipeImg } from './page/pictures';

const known = new WeakMap<RecipeItem, { photo: string; address: string }>();

export function thumbOf(item: RecipeItem): string {
  const photo = _recipeImg(item.photo);
  if (!photo.startsWith('data:')) return photo;
  const held = known.get(item);
  if (held?.photo === photo) return held.address;
  if (held) URL.revokeObjectURL(held.address);
  const address = addressOf(photo);
  known.set(item, { photo, address });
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
