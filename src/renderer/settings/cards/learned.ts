import type { Card } from '../card';

export const learned: Card = { draw: () => null };
