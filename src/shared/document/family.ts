import type { DayText, FileField, Times } from './common';

export interface Child {
  id: string;
  name?: string;
  dob?: DayText;
  notes?: string;
  /** The avatar as a data URL; it wins over `photo`. */
  photoData?: string;
  /** The avatar as a file of the archive. */
  photo?: FileField;
  /** When its fields were changed last. */
  _at?: Times;
}
