// Shows what a pass brought, in the one view that is open; all others are drawn when they are opened.

import { attempt } from '../../core/basics';
import { call } from '../../core/hooks';
import { state } from '../../core/state';
import { refresh } from '../../core/views';
import type { Arrivals } from '../arrivals';

export function redraw(arrivals: Arrivals): void {
  const { events, settings, triage } = arrivals;
  if (triage) {
    void attempt('Shared inbox', () => call('_applyTriageToInboxDesk'));
    void attempt('Inbox badge', () => call('updateInboxBadge'));
  }
  if (settings) void attempt('Sidebar', () => call('renderSidebar'));
  if (settings) void attempt('Folder tabs', () => call('renderFolderTabs'));
  if (events || settings) void attempt('Folders', () => call('renderFolderStrip'));
  const { view } = state;
  const isStale = view.startsWith('folder-') ? events || settings : viewsOf(arrivals).includes(view);
  if (isStale) void attempt(`View "${view}"`, () => refresh(view));
}

function viewsOf({ events, calendar, lists, settings, newsletters, triage }: Arrivals): string[] {
  return [
    ...(events ? ['timeline', 'health', 'gallery', 'today', 'letters'] : []),
    ...(calendar ? ['calendar', 'today', 'timeline', 'inbox'] : []),
    ...(lists ? ['lists', 'recipes', 'wishlist', 'letters', 'calendar', 'today', 'timeline'] : []),
    ...(settings ? ['settings', 'family', 'health', 'calendar', 'inbox'] : []),
    ...(newsletters ? ['newsletter'] : []),
    ...(triage ? ['inbox'] : []),
  ];
}
