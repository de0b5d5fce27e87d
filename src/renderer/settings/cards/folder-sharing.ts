import type { Card } from '../card';

export const folderSharing: Card = { draw: () => null };
