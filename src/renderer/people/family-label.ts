import { state } from '../core/state';

/** How the family signs, as in "with love from …": its own name, else its children's. */
export function familyLabel(): string {
  return state.config.familyName?.trim() || childrensLabel();
}

export function childrensLabel(): string {
  const names = state.family.map(({ name }) => name?.trim()).filter(Boolean);
  if (names.length < 2) return names[0] ?? 'our family';
  return `${names.slice(0, -1).join(', ')} & ${names.at(-1)}`;
}
