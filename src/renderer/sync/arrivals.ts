// What one pass brought: what is then drawn, told to the parent and published again.

import type { Role } from '../../shared/document';

/** What the other parent sent, and this parent's own phone. */
export interface News {
  moments: number;
  cal: number;
  /** The texts of the to-dos that the other parent ticked off. */
  todoDone: string[];
  /** Other changes of lists. */
  list: number;
  own: number;
}

export interface Arrivals {
  readonly myRole: Role;
  events: boolean;
  calendar: number;
  lists: number;
  settings: boolean;
  newsletters: boolean;
  triage: boolean;
  /** Moments whose picture another device edited. */
  readonly edited: Set<string>;
  readonly news: News;
}

export function noArrivals(myRole: Role): Arrivals {
  return {
    myRole,
    events: false,
    calendar: 0,
    lists: 0,
    settings: false,
    newsletters: false,
    triage: false,
    edited: new Set(),
    news: { moments: 0, cal: 0, todoDone: [], list: 0, own: 0 },
  };
}

export function hasChanges({ events, calendar, lists, settings, newsletters }: Arrivals): boolean {
  return events || calendar > 0 || lists > 0 || settings || newsletters;
}
