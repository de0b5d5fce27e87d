// Recipes as plain text, for mail programs that show nothing else.

import type { ListContainer, RecipeItem } from '../../../shared/document';

/** One ingredient or step each. */
export function linesOf(text: string | undefined): string[] {
  return (text ?? '')
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
}

/** For a list, which sets its signs and numbers itself: a recipe from a mail or a web page often brings its own. */
export function entriesOf(text: string | undefined, kind: 'ul' | 'ol'): string[] {
  return linesOf(text).map((line, at) => {
    const sign = kind === 'ul' ? /^(?:[•·▢□☐]\s*|[*–-]\s+)/ : new RegExp(`^${at + 1}[.)]\\s+`);
    return line.replace(sign, '') || line;
  });
}

export function _recipeShareTextDesk({ text, ingredients, method }: RecipeItem): string {
  const needed = linesOf(ingredients);
  return [
    text || 'Recipe',
    '',
    ...(needed.length ? ['INGREDIENTS', ...needed, ''] : []),
    ...(method?.trim() ? ['METHOD', method, ''] : []),
    `Shared from Kinhaven — ${siteHost()}`,
  ].join('\n');
}

export function _recipeFolderShareTextDesk(folder: ListContainer, items: readonly RecipeItem[]): string {
  const recipes = items.map(_recipeShareTextDesk).join('\n\n— — —\n\n');
  return `${folder.name || 'Our recipes'}\n\n${recipes || 'No recipes yet.'}`;
}

export function siteHost(): string {
  return kinhavenSettings.webSite.replace(/^https?:\/\//, '').replace(/\/.*$/, '');
}
