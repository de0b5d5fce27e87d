// A recipe in an e-mail, on its way into the family's own.

import type { InboxItem, ListContainer } from '../../../shared/document';
import {
  _khDeskIsRecipe,
  _khDeskMarkedKinhaven,
  _khDeskParseRecipe,
  _khDeskText,
} from '../../../shared/mail-text';
import { toast } from '../../core/basics';
import { call } from '../../core/hooks';
import { html, type Html } from '../../core/markup';
import { state } from '../../core/state';
import { readPicture, turned } from '../../photo-editor/canvas';
import {
  addRecipe,
  changeRecipe,
  folderForRecipe,
  recipeById,
  recipesChanged,
  type RecipeFields,
} from '../../recipes/store';
import { NOT_SAVED } from '../../sharing/change';
import { isShared } from '../../sharing/scopes';
import { saidHere } from '../../sharing/stays-here';
import { fetchAttachmentBytes } from '../attachment-bytes';
import { keepMail } from '../change';
import { markFiled } from '../item';
import { once } from '../once';
import { bringWords } from '../pages';
import { drawInbox, itemById } from '../screen/record';
import { tellFiled } from '../triage';
import { recipeIdOf } from '../where-filed';
import { _currentEmailId, closeEmailModal } from './opened';
import { _fetchShareTextDesk, askShareHost, shareIdIn, type Fetched } from './share-pages';

const NEW_FOLDER = '__new';
const WHOLE_TEXT = 4000;
const LONGEST_SIDE = 1100;
const QUALITY = 0.82;
const PICTURE_NAME = /\.(?:jpe?g|png|hei[cf]|gif|webp|bmp|tiff?)$/i;

/** Offers to save it; nothing for any other e-mail. */
export function _khDeskRecipeBanner(item: InboxItem): Html | null {
  if (!isRecipe(item)) return null;
  const isShared = _khDeskMarkedKinhaven(item, kinhavenSettings);
  const { lists } = state.lists.recipes;
  return html`<div class="banner" data-key="recipe">
    <p><b>🍳 This ${isShared ? 'is a Kinhaven recipe' : 'looks like a recipe'}</b></p>
    <p class="quiet">
      ${
        isShared
          ? "Shared from a family's Kinhaven. Save it straight into your own recipes — ingredients and method and all."
          : "Ingredients, method and all — save it into your family's recipes. You can tidy anything up there."
      }
    </p>
    <div class="row">
      ${lists.length > 0 && pickerOf(lists)}
      <button class="button small" data-do="khDeskSaveRecipe" data-id="${item.id}">
        🍳 Save to my recipes
      </button>
    </div>
  </div>`;
}

const answers = new WeakMap<InboxItem, { text: string; isRecipe: boolean }>();

/** Asked for every card of the inbox at each letter that is typed into its search. */
function isRecipe(item: InboxItem): boolean {
  const text = _khDeskText(item);
  const known = answers.get(item);
  if (known?.text === text) return known.isRecipe;
  const answer = { text, isRecipe: _khDeskIsRecipe(item, kinhavenSettings) };
  answers.set(item, answer);
  return answer.isRecipe;
}

function pickerOf(lists: readonly ListContainer[]): Html {
  return html`<select class="field" aria-label="Which recipe folder?">
    ${lists.map(({ id, icon, name }) => html`<option value="${id}">${icon || '🍳'} ${name}</option>`)}
    <option value="${NEW_FOLDER}">➕ New folder…</option>
  </select>`;
}

/** Each banner has a picker of its own. */
export function saveFromBanner(button: HTMLElement): Promise<void> {
  const picker = button.parentElement?.querySelector('select');
  return khDeskSaveRecipe(button.dataset['id'] ?? '', picker?.value);
}

export async function khDeskSaveRecipe(emailId: string, destListId?: string): Promise<void> {
  const item = itemById(emailId);
  if (!item) return;
  if (destListId === NEW_FOLDER) return call('newRecipeList', (id) => khDeskSaveRecipe(emailId, id));
  await once(item, () => save(item, destListId));
}

async function save(item: InboxItem, listId: string | undefined): Promise<void> {
  if (!(await bringWords(item))) return;
  // The same on all of the family's computers: taken back and saved once more, it keeps the words and the photo that it has by now.
  const id = recipeIdOf(item);
  const words = recipeById(id) ? {} : await wordsOf(item);
  if (!words) return;
  const list = folderForRecipe(listId);
  const { id: folderId, name: folderName = '' } = list;
  const held = changeRecipe(id, recipeById(id)?.listId === folderId ? {} : { listId: folderId });
  const recipe = held ?? addRecipe({ ...words, id, listId: folderId });
  // On disk first: nothing else has the recipe once the relay has let go of the e-mail.
  if (!(await recipesChanged())) return;
  markFiled(item, { folderName });
  // Else the other parent, who doesn't get the recipe, wouldn't get the e-mail either.
  item.keepOnRelay = !isShared(list);
  const saved = await keepMail({
    handled: [item],
    tell: () => tellFiled(item, isShared(list)),
    draw: () => {
      if (_currentEmailId === item.id) closeEmailModal();
      drawInbox();
      call('updateInboxBadge');
    },
  });
  toast(saved ? saidHere(`🍳 Saved “${recipe.text}” to ${folderName}`) : NOT_SAVED);
  // The family may have given it another picture by now, or taken that one out.
  if (!recipe.photo && (!held || !item.reopenedAt)) await addPhoto(item, recipe.id);
}

/** Null when it can't be had; the parent has heard why. */
async function wordsOf(item: InboxItem): Promise<RecipeFields | null> {
  const fetched = await fetchSharedPage(item);
  const { title, ingredients, method } = _khDeskParseRecipe(item);
  const isFound = ingredients || method;
  // A link is never saved as if it were the recipe.
  if (!isFound && (fetched === 'gone' || fetched === 'fail')) {
    toast(
      fetched === 'gone'
        ? 'That shared recipe page is no longer available'
        : 'Couldn’t fetch the shared recipe — check the connection and try again',
    );
    return null;
  }
  const whole = isFound ? method : _khDeskText(item).slice(0, WHOLE_TEXT).trim();
  return { text: title, ingredients, method: whole };
}

async function fetchSharedPage(item: InboxItem): Promise<Fetched> {
  if (item.shareText || !shareIdIn(item)) return 'none';
  toast('Fetching the shared recipe…');
  return _fetchShareTextDesk(item);
}

/** After all else, so that a picture that fails never costs the recipe. */
async function addPhoto(item: InboxItem, recipeId: string): Promise<void> {
  const photo = await _khDeskRecipePhoto(item);
  if (photo && changeRecipe(recipeId, { photo })) await recipesChanged('📷 …and its photo');
}

/** Small enough to travel inside its recipe; blank when there is none that can be read. */
export async function _khDeskRecipePhoto(item: InboxItem): Promise<string> {
  try {
    const picture = await pictureOf(item);
    if (!picture) return '';
    const address = URL.createObjectURL(picture);
    const read = await readPicture(address);
    URL.revokeObjectURL(address);
    if (!read) return '';
    const { canvas } = turned(read, 0, (width, height) => LONGEST_SIDE / Math.max(width, height));
    return canvas.toDataURL('image/jpeg', QUALITY);
  } catch {
    return '';
  }
}

async function pictureOf({ attachments = [], relayId, shareId }: InboxItem): Promise<Blob | null> {
  const attachment = attachments.find(
    ({ type = '', name = '' }) => type.startsWith('image/') || PICTURE_NAME.test(name),
  );
  if (attachment?.id && relayId) {
    const bytes = await fetchAttachmentBytes(relayId, attachment.id);
    return new Blob([bytes], { type: attachment.type || 'image/jpeg' });
  }
  if (!shareId) return null;
  const answer = await askShareHost(`${shareId}.jpg`);
  return answer.ok ? answer.blob() : null;
}
