import type { Card } from '../card';

export const publicHolidays: Card = { draw: () => null };
