// Who an e-mail is from, as the family knows them, and how a sender becomes one of its contacts.

import type { InboxItem } from '../../../shared/document';
import { _senderEmail } from '../../../shared/mail-text';
import { toast, uid } from '../../core/basics';
import { bringPages } from '../../core/records/mail-pages';
import { state } from '../../core/state';
import { addContact, peopleWithEmail } from '../../people/contacts';
import { writerNamed } from '../item';
import { drawInbox, drawSuggestion, itemById } from './record';

export function getContactName(address: string | undefined): string {
  if (!address) return 'Unknown';
  const name = peopleWithEmail(address)[0]?.name;
  if (name) return name;
  const { admin } = state.config;
  return admin?.email && keyOf(admin.email) === keyOf(address) ? admin.name || 'Admin' : address;
}

/** Whoever wrote it: a forwarded e-mail names them in its text, not always with an address. */
export function writerOf(item: InboxItem): { name: string; email: string } {
  const { from, fromName } = item;
  const email = _senderEmail(from);
  const name = fromName?.includes('@') ? '' : fromName;
  return writerNamed(item) ?? { name: name || email, email };
}

export async function saveSenderAsContact(id: string): Promise<void> {
  const item = itemById(id);
  if (!item) return;
  await bringPages(item);
  const { email, name } = writerOf(item);
  await saveEmailAsContact(id, email, name);
}

export async function saveEmailAsContact(id: string, email: string, name: string): Promise<void> {
  if (!email) return toast('No email address found to save');
  if (peopleWithEmail(email).length) return toast('Already in your contacts');
  const called = name || email;
  // Whoever writes to a family is a school or a shop as often as an aunt, and a forwarded e-mail can name anybody: the
  // children's photos go to them once a parent says so.
  const added = { id: uid(), name: called, email, mobile: '', canReceive: false, canContribute: false };
  const draw = (): void => {
    const item = itemById(id);
    if (item?.suggestion) drawSuggestion(item);
    drawInbox();
  };
  await addContact(added, { draw, say: `✓ Saved ${called} to contacts` });
}

function keyOf(address: string): string {
  return address.trim().toLowerCase();
}
