// Where a hit leads: the view in which the thing lives, opened on it, and a moment's glow that draws the eye there.

import { _calBaseId } from '../calendar/occurrences';
import { _calWhoVisible, setCalWhoFilter } from '../calendar/owners';
import { $ } from '../core/basics';
import { call } from '../core/hooks';
import { _photoSrc } from '../core/outbox';
import { state } from '../core/state';
import { refresh, switchView } from '../core/views';
import { setHealthKid } from '../health/people';
import { lettersItem } from '../letters/tree';
import { momentById } from '../moments/store';
import { listed } from '../timeline/feed';
import type { SearchRecord, Target } from './records';

/** Until the view has been drawn. */
const DRAWN_MS = 70;
const ARRIVED_MS = 600;
const FLASH_MS = 1700;

export function openHit({ nav }: SearchRecord): void {
  const { helpIdx, faqIdx } = nav;
  if (helpIdx !== undefined) return call('openHelpCard', helpIdx);
  if (faqIdx !== undefined) return call('openFaqCard', faqIdx);
  const view = openView(nav);
  // The hit that was pressed is out of sight; from here the keyboard goes on.
  $('mainview')?.focus({ preventScroll: true });
  setTimeout(() => {
    try {
      showThere(nav, view);
    } catch (error) {
      console.error('gotoSearchResult', error);
    }
  }, DRAWN_MS);
}

/** Answers which view it opened. */
function openView({ view = 'timeline', id, lcId }: Target): string {
  const moment = momentById(id);
  if (!moment) {
    // Around the opened letter, its folder.
    if (lcId) state.letterFolderId = lettersItem(lcId)?.folderId ?? null;
    switchView(view);
    return view;
  }
  const isRecord = moment.type === 'health-record';
  if (view === 'health' || isRecord) {
    setHealthKid(moment.kidId ?? '', moment.id);
    switchView('health');
    return 'health';
  }
  // Its pictures alone stand in the gallery, all of them under "All".
  if (view === 'gallery' && _photoSrc(moment.photo)) {
    call('showPicture', moment.id);
    return view;
  }
  if (!listed([moment], { count: 1 }).length && call('showInFolder', moment.id))
    return `folder-${moment.folderId}`;
  state.tlFilter = 'all';
  call('showMoment', moment.id);
  return 'timeline';
}

function showThere(nav: Target, view: string): void {
  const { id, calDate, emailId, lcId, listsTab, shopCatId, recipeListId } = nav;
  if (listsTab) {
    if (shopCatId) state.shopCatId = shopCatId;
    call('setListsTab', listsTab);
  }
  if (recipeListId) {
    Object.assign(state, { recipeListId, recipeAll: false });
    refresh('recipes');
  }
  if (calDate) return showOnCalendar(calDate, id);
  if (emailId) return void call('openEmailModal', emailId);
  if (lcId) return call('lcView', lcId);
  // The last one: a contact stands among the newsletter's readers first.
  if (id) _flashAnchor(placesIn(view, `#ev-${CSS.escape(id)}, [data-key="${CSS.escape(id)}"]`).at(-1));
}

function showOnCalendar(day: string, id = ''): void {
  const event = state.calendar.events.find((each) => each.id === id);
  if (event && !_calWhoVisible(event)) setCalWhoFilter('all');
  call('calJumpToDate', day);
  const shown = placesIn('calendar', '[data-event-id]').filter(({ dataset: { eventId = '' } }) =>
    [eventId, _calBaseId(eventId)].includes(id),
  );
  _flashAnchor(shown.find((place) => dayOf(place) === day) ?? shown[0]);
}

/** On the calendar a day's name stands around its events, or beside them. */
function dayOf(place: HTMLElement): string | undefined {
  const day =
    place.closest<HTMLElement>('[data-date]') ??
    place.parentElement?.querySelector<HTMLElement>('[data-date]');
  return day?.dataset['date'];
}

function placesIn(view: string, selector: string): HTMLElement[] {
  return [...($(`view-${view}`)?.querySelectorAll<HTMLElement>(selector) ?? [])];
}

/** Scrolls to an element and lets it glow. */
function _flashAnchor(element: HTMLElement | null | undefined): void {
  if (!element) return;
  element.scrollIntoView({ behavior: 'smooth', block: 'center' });
  element.classList.remove('flash-hit');
  // Read, so that a glow that still runs begins again.
  element.getBoundingClientRect();
  element.classList.add('flash-hit');
  // Pictures that arrive meanwhile may have pushed it out of sight.
  setTimeout(() => element.scrollIntoView({ block: 'nearest' }), ARRIVED_MS);
  setTimeout(() => element.classList.remove('flash-hit'), FLASH_MS);
}
