// What the family's moments bring to the page.

import { dashDeleteCalEvent } from '../calendar/store';
import { actions, withId, type Action } from '../core/actions';
import { dictate, warmVoice } from '../core/forms/dictation';
import { call, provide } from '../core/hooks';
import { refresh, view } from '../core/views';
import { deleteEventConfirm } from '../moments/delete';
import { toggleNewsletterReady } from '../moments/newsletter';
import { pictureArrived, pictureFailed } from '../moments/picture';
import { addContext, editEvent, saveEventEdit } from './captions';
import * as composer from './composer';
import { hearPhones, wireMobileCapture } from './phone-captures';
import * as context from './photo-context';
import { filterTimeline, renderTimeline, showMoment } from './view';

declare module '../core/hooks' {
  interface Hooks {
    startPhotoContext(): Promise<void>;
    /** Opens the timeline on a moment's card; false when the timeline doesn't list it. */
    showMoment(id: string): boolean;
  }
}

export function timeline(): void {
  view('timeline', renderTimeline);
  hearPhones();
  provide({
    warmVoice,
    showMoment,
    openComposer: composer.openComposer,
    startPhotoContext: context.startPhotoContext,
    wireMobileCapture,
  });
  actions({
    filterTimeline: withId(filterTimeline),
    pictureArrived,
    pictureFailed,
    dictate: ({ dataset, id }) => dictate(dataset['field'] ?? '', id),
    addContext: withId(addContext),
    editEvent: withId(editEvent),
    saveEventEdit,
    deleteEventConfirm: withId(deleteEventConfirm),
    toggleNewsletterReady: withId(toggleNewsletterReady),
  });
  actions({
    openComposer: () => composer.openComposer(),
    setCompKid: withId(composer.setCompKid),
    setCompType: withId(composer.setCompType),
    toggleCompTag: withId(composer.toggleCompTag),
    compAddPhoto: composer.compAddPhoto,
    compAddVideo: composer.compAddVideo,
    compEditPhoto: composer.compEditPhoto,
    compDragOver: (_, event) => event.preventDefault(),
    compDrop: (_, event) => composer.compDrop(event),
    saveMoment: composer.saveMoment,
  });
  actions({
    startPhotoContext: context.startPhotoContext,
    pickPcKid: withId(context.pickPcKid),
    pcSave: context.pcSave,
    pcSkip: context.pcSkip,
  });
  actions({
    editFocusEvent: withId((eventId) => call('openCalEventModal', { eventId })),
    deleteFocusEvent: withId(dashDeleteCalEvent),
    tickFocusTodo: withTodo('toggleTodoItem'),
    editFocusTodo: withTodo('editTodoItem'),
    deleteFocusTodo: withTodo('deleteTodoItem'),
  });
}

function withTodo(name: 'toggleTodoItem' | 'editTodoItem' | 'deleteTodoItem'): Action {
  return async ({ dataset }) => {
    await call(name, dataset['list'] ?? '', dataset['id'] ?? '');
    refresh('timeline');
  };
}
