// The newsletter's subscribers are contacts like all others, with an address and the newsletter on.

import type { Person } from '../../shared/document';
import { toast, uid } from '../core/basics';
import { call } from '../core/hooks';
import { saveConfig, savePeople, state } from '../core/state';
import { keepChange } from '../sharing/change';
import { drawPeople, emitPersonUpsert, peopleWithEmail, personById } from './contacts';
import { watchReceivers } from './left-newsletter';

/** Puts an address on the newsletter: the contact who has it, else a new one. */
export async function addNewsletterSubscriber(email: string, name = ''): Promise<void> {
  const address = email.trim();
  if (!address) return;
  let [person] = peopleWithEmail(address);
  if (person) {
    person.canReceive = true;
    person.name ||= name.trim();
  } else {
    person = newSubscriber(address, name, true);
    state.people.push(person);
  }
  const added = person;
  await keepChange('people', {
    tell: () => emitPersonUpsert(added),
    draw: drawPeople,
    say: `Added ${added.name || address} to your contacts + newsletter`,
    sync: true,
  });
}

/** Turns the newsletter to an address on or off. */
export async function toggleNewsletterSubscriber(email: string, subscribed: boolean): Promise<void> {
  const people = peopleWithEmail(email);
  if (!people.length) return;
  const tellWhoLeft = watchReceivers();
  for (const person of people) person.canReceive = subscribed;
  await keepChange('people', {
    tell: () => people.forEach(emitPersonUpsert),
    draw: drawPeople,
    say: subscribed ? 'Back on the newsletter' : 'Off the newsletter',
    sync: true,
  });
  await tellWhoLeft();
}

/** The newsletter's button on a contact. */
export async function toggleContactNewsletter(id: string): Promise<void> {
  const person = personById(id);
  if (!person) return;
  if (!person.email) {
    toast('Add an email for them first');
    return call('openPerson', id);
  }
  const tellWhoLeft = watchReceivers();
  person.canReceive = !person.canReceive;
  await keepChange('people', {
    tell: () => emitPersonUpsert(person),
    draw: drawPeople,
    say: `${person.name} ${person.canReceive ? 'is on the newsletter ✓' : 'taken off the newsletter'}`,
    sync: true,
  });
  await tellWhoLeft();
}

/** Folds the list of subscribers that earlier versions kept into the contacts. */
export async function migrateSubscribersToContacts(): Promise<void> {
  const { config } = state;
  const retired = config.newsletterSubscribers;
  if (!Array.isArray(retired) || !retired.length) {
    config.newsletterSubscribers = [];
    return;
  }
  let changed = false;
  for (const { email, name = '', subscribed = false } of retired.filter(Boolean)) {
    if (typeof email !== 'string' || !email.trim()) continue;
    let [person] = peopleWithEmail(email);
    if (!person) {
      person = newSubscriber(email, String(name), subscribed);
      state.people.push(person);
    } else if (subscribed && !person.canReceive) {
      person.canReceive = true;
    } else {
      // Who is off the old list may have come back as a contact since.
      continue;
    }
    emitPersonUpsert(person);
    changed = true;
  }
  // Until the contacts are on disk the list is the only copy of them.
  if (changed && !(await savePeople())) return;
  config.newsletterSubscribers = [];
  await saveConfig();
}

function newSubscriber(email: string, name: string, canReceive: boolean): Person {
  return {
    id: uid(),
    name: name.trim() || email,
    email,
    relationship: 'friend',
    canReceive,
    canContribute: false,
  };
}
