import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface CalendarArea {}

export const calendar = area<CalendarArea>()({});
