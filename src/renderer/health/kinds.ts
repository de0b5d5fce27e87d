// The kinds of health records.

export interface HealthKind {
  id: string;
  label: string;
  icon: string;
}

export const HKINDS: readonly HealthKind[] = [
  { id: 'immunisation', label: 'Immunisation', icon: '💉' },
  { id: 'appointment', label: 'Appointment', icon: '🩺' },
  { id: 'illness', label: 'Illness', icon: '🤒' },
  { id: 'medication', label: 'Medication', icon: '💊' },
  { id: 'growth', label: 'Growth', icon: '📏' },
  { id: 'allergy', label: 'Allergy', icon: '⚠️' },
  { id: 'milestone', label: 'Milestone', icon: '🌟' },
  { id: 'document', label: 'Document', icon: '📄' },
  { id: 'other', label: 'Other', icon: '📝' },
];

/** A kind that this version doesn't know reads as "Other". */
export function _hkind(id: string | undefined): HealthKind {
  return HKINDS.find((kind) => kind.id === id) ?? HKINDS.at(-1)!;
}
