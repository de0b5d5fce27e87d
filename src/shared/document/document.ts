import type { CalendarStore } from './calendar';
import type { Config } from './config';
import type { Child } from './family';
import type { InboxItem } from './inbox';
import type { LettersCards } from './letters';
import type { Lists } from './lists';
import type { Memory } from './memory';
import type { Moment } from './moment';
import type { Newsletter } from './newsletter';
import type { QueuedOp } from './ops';
import type { Person } from './person';

/** Everything that the family keeps, each member under the storage key of its name. */
export interface StoredDocument {
  config: Config;
  family: Child[];
  events: Moment[];
  people: Person[];
  inbox: InboxItem[];
  /** Keys of e-mails that were dealt with and never come back. */
  dismissedEmails: string[];
  newsletters: Newsletter[];
  lists: Lists;
  /** Changes for the family's other devices. */
  listOps: QueuedOp[];
  lettersCards: LettersCards;
  memory: Memory;
}

/** The family document; the calendar has a store of its own in the host. */
export interface FamilyDocument extends StoredDocument {
  calendar: CalendarStore;
}
