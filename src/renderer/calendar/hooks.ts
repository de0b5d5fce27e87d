// What the calendar's parts, and other features, ask of each other by name.

import type { CalendarEvent, DayText } from '../../shared/document';

declare module '../core/hooks' {
  interface Hooks {
    /** A parent has changed an event here, and a to-do may be due then. */
    calEventRevised(event: CalendarEvent, before: CalendarEvent): void;
    /** An event is about to be deleted, and its to-do may say what only the event has told. */
    calEventGoes(id: string): void;
    /** Shows the calendar on a day. */
    calJumpToDate(day: DayText): void;
    /** Shows an event that was just saved or moved, and draws the eye to it. */
    _calShowSaved(day: DayText, id: string): Promise<void>;
  }
}
