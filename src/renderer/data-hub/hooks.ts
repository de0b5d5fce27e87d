// What the data hub offers by name, and what it asks of the feature that brings Snapchat's memories over.

import type { Html } from '../core/markup';

declare module '../core/hooks' {
  interface Hooks {
    /** Opens the guide of a source, on the data hub's own page. */
    openImportSource(sourceId: string): void;
    /** Whether the memories have a door of their own, in `snapEntry`; the source's tile is hidden then. */
    _snapOffered(): boolean;
    /** The way back from a backup where no family shows: on a new computer, or where its records are damaged. */
    restoreDoor(isDamaged?: boolean): Html;
  }
}
