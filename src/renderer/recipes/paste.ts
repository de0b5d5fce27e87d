// A whole recipe, copied from a web page or a message and pasted where a name was asked for: it is taken apart as one out of
// a mail is, and opened so that the parent can look it over.

import { _khDeskParseRecipe, _khDeskRecipeRes } from '../../shared/mail-text';
import { viewRecipeDesktop } from './open';
import { addRecipe, curRecipeList, recipesChanged } from './store';

export async function pasteRecipe(event: ClipboardEvent): Promise<void> {
  const text = event.clipboardData?.getData('text/plain').replace(/\r\n?/g, '\n').trim() ?? '';
  const [name = '', ...rest] = text.split('\n');
  const folder = curRecipeList();
  if (!rest.length || !folder) return;
  event.preventDefault();
  const { ingredients, method } = _khDeskParseRecipe({ id: '', text });
  const isRead = ingredients || method;
  // For how many it is, how long it takes, what Nan says of it: a mail could be read again, and this text can't.
  const { ing, meth } = _khDeskRecipeRes();
  const read = new Set(`${ingredients}\n${method}`.split('\n'));
  const others = rest
    .map((line) => line.trim())
    .filter((line) => line && !read.has(line) && !ing.test(`${line}\n`) && !meth.test(`${line}\n`));
  const { id } = addRecipe({
    listId: folder.id,
    text: name.trim(),
    ingredients,
    method: isRead ? `${method}\n\n${others.join('\n')}`.trim() : rest.join('\n').trim(),
  });
  const saving = recipesChanged();
  viewRecipeDesktop(id, { edit: true });
  await saving;
}
