// What the family's recipes bring to the page.

import { actions, withId, type Action } from '../core/actions';
import { _copyText } from '../core/clipboard';
import { toast } from '../core/basics';
import { provide } from '../core/hooks';
import { view } from '../core/views';
import { byHand } from '../sharing/door';
import * as folders from './folder-dialogs';
import { deleteEditedRecipe, saveRecipeDesktop, type Next } from './form';
import { rcdEditPhoto, rcdPickPhoto } from './form-photo';
import { viewRecipeDesktop } from './open';
import { _unshareLinkDesk, openSharedLinksDesk } from './published';
import { closeAround, deleteOpenRecipe, printRecipe } from './read-card';
import './recipes.css';
import { _recipeShareGoDesk, _recipeSharePreviewDesk, openRecipeShareDesk } from './share-dialog';
import { deleteRecipeItem, toggleRecipeListScope } from './store';
import * as book from './view';

declare module '../core/hooks' {
  interface Hooks {
    /** Asks for the name of a new recipe folder, and goes on with that. */
    newRecipeList(then: (id: string) => unknown): void;
  }
}

const share: Next = (id) => openRecipeShareDesk('recipe', id);

export function recipes(): void {
  view('recipes', book.renderRecipesView);
  provide({ newRecipeList: folders.newRecipeList });
  actions({
    openAllRecipes: book.openAllRecipes,
    openRecipeFolder: withId(book.openRecipeFolder),
    addRecipeItem: book.addRecipeItem,
    moveRecipeDesktop: (field) => book.moveRecipeDesktop(idOf(field), (field as HTMLSelectElement).value),
    viewRecipeDesktop: withId(viewRecipeDesktop),
    deleteRecipeItem: withId(deleteRecipeItem),
    _recipeDismissIntroDesk: book._recipeDismissIntroDesk,
  });
  actions({
    newRecipeList: () => folders.newRecipeList(),
    renameRecipeList: withId(folders.renameRecipeList),
    deleteRecipeList: withId(folders.deleteRecipeList),
    toggleRecipeListScope: withId(toggleRecipeListScope),
    shareRecipeFolder: withId((id) => openRecipeShareDesk('folder', id)),
  });
  actions({
    editRecipe: instead((id) => viewRecipeDesktop(id, { edit: true })),
    shareOpenRecipe: instead(share),
    printRecipe: withId(printRecipe),
    deleteOpenRecipe,
    saveRecipe: (button) =>
      saveRecipeDesktop(idOf(button), button.dataset['then'] === 'share' ? share : viewRecipeDesktop),
    deleteEditedRecipe: withId(deleteEditedRecipe),
    rcdPickPhoto,
    rcdEditPhoto,
  });
  actions({
    _recipeSharePreviewDesk,
    _recipeShareGoDesk: withId(_recipeShareGoDesk),
    openSharedLinksDesk,
    _unshareLinkDesk: withId(_unshareLinkDesk),
    copyShareLink: ({ dataset: { url = '' } }) => _copyText(url, 'Link copied ✓'),
    openShareLink: ({ dataset: { url = '' } }) =>
      kinhaven.system
        .openUrl(byHand(url))
        .catch(() => toast('Couldn’t open your browser — copy the link instead')),
  });
}

function idOf({ dataset }: HTMLElement): string {
  return dataset['id'] ?? '';
}

/** Runs with the id of the control, in place of the dialog that it stands in. */
function instead(run: (id: string) => unknown): Action {
  return (control) => {
    closeAround(control);
    return run(idOf(control));
  };
}
