// What is being shared, a recipe or a folder of them, and the page that it makes.

import type { ListContainer, RecipeItem } from '../../shared/document';
import { _recipeShareHtmlDesk, RC_EMAIL_HERO_H, type CardOptions } from './page/card';
import { _recipeFolderShareHtmlDesk } from './page/folder';
import { RCD_PAGE_CONTENT_W } from './page/look';
import { undrawnWords } from '../photo-editor/outgoing';
import { _recipeImg, _recipeInlinePhotosDesk } from './page/pictures';
import { recipeById, recipeFolder, recipesIn } from './store';

export type ShareKind = 'recipe' | 'folder';

export interface ShareTarget {
  name: string;
  items: RecipeItem[];
  /** Without it, the one recipe is shared by itself. */
  folder?: ListContainer;
}

let _rcdShareKind: ShareKind | undefined;
let _rcdShareId = '';

export function setShareTarget(kind: ShareKind, id: string): void {
  _rcdShareKind = kind;
  _rcdShareId = id;
}

/** Nothing, when another device has deleted it since. */
export function _recipeShareTargetDesk(): ShareTarget | null {
  if (_rcdShareKind === 'folder') {
    const folder = recipeFolder(_rcdShareId);
    return folder ? { folder, items: recipesIn(folder.id), name: folder.name || 'Our recipes' } : null;
  }
  const item = recipeById(_rcdShareId);
  return item ? { items: [item], name: item.text || 'Recipe' } : null;
}

/** With its photos in it, for other computers; `undrawn` says which of them stay here. */
export async function outgoing(target: ShareTarget): Promise<ShareTarget & { undrawn: string }> {
  const items = await _recipeInlinePhotosDesk(target.items);
  const drawn = items.filter((_, i) => _recipeImg(target.items[i]!.photo)).map(({ photo }) => String(photo));
  return { ...target, items, undrawn: undrawnWords(drawn) };
}

/** For a sheet of paper, else for a mail. */
export function _recipeShareHtmlNowDesk(
  famName: string,
  isForPage: boolean,
  target = _recipeShareTargetDesk(),
): string {
  if (!target) return '';
  return pageOfTarget(target, {
    famName,
    ...(isForPage ? { pageW: RCD_PAGE_CONTENT_W } : { photoH: RC_EMAIL_HERO_H }),
  });
}

export function pageOfTarget({ folder, items }: ShareTarget, options: CardOptions): string {
  return folder
    ? _recipeFolderShareHtmlDesk(folder, items, options)
    : _recipeShareHtmlDesk(items[0]!, options);
}
