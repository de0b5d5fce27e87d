// What kinds of folders there are, and the signs that they carry.

export interface FolderType {
  label: string;
  description: string;
  icon: string;
}

/** By a folder's `type`. The first four always exist, each as a folder whose id is its type. */
export const FOLDER_TYPES: { readonly [type: string]: FolderType } = {
  health: { label: 'Health', description: 'Medicine doses, sick notes, wellness', icon: '❤️' },
  gallery: { label: 'Gallery', description: 'Drawings, artwork, and creative creations', icon: '🖼️' },
  timeline: { label: 'Timeline', description: 'Moments and life events', icon: '📊' },
  letters: {
    label: 'Letters & Cards',
    description: 'Letters, cards, and written words from family',
    icon: '✉️',
  },
  milestone: {
    label: 'Milestone',
    description: 'Developmental milestone (walking, talking, first day of school, etc.)',
    icon: '🌟',
  },
  achievement: {
    label: 'Achievement',
    description: 'Notable skills and achievements (learned to read, ride bike, etc.)',
    icon: '🏆',
  },
  concern: {
    label: 'Concern',
    description: 'Health or development concerns to track (allergy, anxiety, etc.)',
    icon: '💭',
  },
  appointment: {
    label: 'Appointment',
    description: 'Doctor, dentist, therapy appointments and follow-ups',
    icon: '📅',
  },
  note: { label: 'Notes', description: 'General notes and observations', icon: '📝' },
  custom: { label: 'Folder', description: 'A folder you made', icon: '📁' },
};

export const SYSTEM_FOLDER_IDS: readonly string[] = ['health', 'gallery', 'timeline', 'letters'];

/** What the new-folder dialog offers. */
// prettier-ignore
export const FOLDER_ICON_CHOICES: readonly string[] = [
  '📁', '📸', '✈️', '🎓', '❤️', '⚽', '🎉', '🎨', '🎵', '✉️', '🍽️', '⭐', '🏠', '🐾',
];

/** Pieces of names and the sign that they suggest; the first row with a hit decides. */
const suggestions: readonly (readonly [icon: string, ...fragments: string[]])[] = [
  ['✈️', 'holiday', 'trip', 'travel', 'vacation', 'spain', 'beach'],
  ['📸', 'photo', 'picture', 'pics', 'of us', 'family'],
  ['🎓', 'school', 'class', 'teacher', 'report', 'homework'],
  ['❤️', 'health', 'medic', 'doctor', 'dentist', 'hospital'],
  ['⚽', 'sport', 'soccer', 'football', 'swim', 'dance', 'ballet', 'game'],
  ['🎉', 'birthday', 'party', 'christmas', 'easter'],
  ['🎨', 'art', 'draw', 'paint', 'craft'],
  ['🎵', 'music', 'piano', 'guitar', 'sing'],
  ['✉️', 'letter', 'card', 'note'],
  ['🍽️', 'food', 'recipe', 'cook'],
];

export function guessFolderIcon(name: string): string {
  const text = name.toLowerCase();
  return suggestions.find(([, ...fragments]) => fragments.some((each) => text.includes(each)))?.[0] ?? '📁';
}
