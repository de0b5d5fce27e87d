// What the calendar's parts, and other features, ask of each other by name.

import type { DayText } from '../../shared/document';

declare module '../core/hooks' {
  interface Hooks {
    /** Shows the calendar on a day. */
    calJumpToDate(day: DayText): void;
    /** Shows an event that was just saved or moved, and draws the eye to it. */
    _calShowSaved(day: DayText, id: string): Promise<void>;
  }
}
