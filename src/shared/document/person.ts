import type { DayText, FileField, Milliseconds, Times } from './common';

/** A contact: grandparents, friends, teachers. */
export interface Person {
  id: string;
  name?: string;
  /** A key of `RELATIONS`; absent reads as `other`. */
  relationship?: string;
  email?: string;
  mobile?: string;
  /** Written by phones and only carried here, like `bdayLead`, `photo` and `kids`. */
  phone?: string;
  address?: string;
  /** Birthday. Every writer sets `dob` and `birthday`; `personDob` reads them. */
  dob?: DayText | null;
  birthday?: string;
  bdayLead?: number | null;
  photo?: FileField;
  /** The contact's own children. */
  kids?: { name?: string; dob?: string }[];
  /** Gets the family newsletter by e-mail. */
  canReceive?: boolean;
  /** May send photos and messages to the family's inbox. */
  canContribute?: boolean;
  updatedAt?: Milliseconds;
  /** Only while `canReceive` was changed later than the `rest`. */
  _at?: Times;
}
