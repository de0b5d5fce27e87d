// What the family's moments bring to the page.

import { provide } from '../core/hooks';
import { addEvent } from './store';

export function timeline(): void {
  provide({ addEvent });
}
