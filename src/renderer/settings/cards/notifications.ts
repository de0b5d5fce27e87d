import type { Card } from '../card';

export const notifications: Card = { draw: () => null };
