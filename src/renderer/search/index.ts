// What the search over everything brings to the page.

import { actions } from '../core/actions';
import { view } from '../core/views';
import { clearSearch, gotoSearchResult, renderSearch, runSearch } from './view';

export function search(): void {
  view('search', renderSearch);
  actions({
    runSearch,
    clearSearch,
    searchKey: (_, event) => {
      if ((event as KeyboardEvent).key === 'Escape') clearSearch();
    },
    gotoSearchResult: ({ dataset }) => gotoSearchResult(Number(dataset['at'])),
  });
}
