import type { Child } from '../../../shared/document';
import { state } from '../../core/state';

/** Suggestions, pickers and other devices name a child, or say that it is for all. */
export function childNamed(name: string | undefined): Child | undefined {
  return name ? state.family.find((child) => child.name?.toLowerCase() === name.toLowerCase()) : undefined;
}

export function isForAll(name: string | undefined): boolean {
  return ['', 'family', 'all'].includes((name ?? '').toLowerCase());
}
