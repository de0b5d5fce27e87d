// How a contact belongs to the family. A stored key that isn't in the table stays as it is: other devices write such.

export interface Relation {
  id: string;
  label: string;
  /** The group in which the family screen lists them. */
  tier: string;
}

export const RELATIONS: readonly Relation[] = [
  { id: 'parent', label: 'Parent', tier: 'Parents' },
  { id: 'grandparent', label: 'Grandparent', tier: 'Grandparents' },
  { id: 'aunt-uncle', label: 'Aunt / Uncle', tier: 'Aunts & Uncles' },
  { id: 'sibling', label: 'Sibling', tier: 'Siblings' },
  { id: 'cousin', label: 'Cousin', tier: 'Cousins' },
  { id: 'friend', label: 'Friend', tier: 'Friends' },
  { id: 'classmate', label: 'Classmate', tier: 'Friends' },
  { id: 'teacher', label: 'Teacher', tier: 'Teachers & Coaches' },
  { id: 'coach', label: 'Coach', tier: 'Teachers & Coaches' },
  { id: 'other', label: 'Other', tier: 'Others' },
];

export const TIER_ORDER: readonly string[] = [...new Set(RELATIONS.map(({ tier }) => tier))];

export function relationLabel(relationship: string | undefined): string {
  return relationOf(relationship)?.label ?? 'Contact';
}

export function tierOf(relationship: string | undefined): string {
  return relationOf(relationship)?.tier ?? 'Others';
}

function relationOf(relationship = ''): Relation | undefined {
  return RELATIONS.find(({ id }) => id === (relationship || 'other'));
}
