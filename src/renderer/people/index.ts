// What the family's people bring to the page.

import { actions, withId } from '../core/actions';
import { toast } from '../core/basics';
import { provide } from '../core/hooks';
import { askText } from '../core/forms/small-forms';
import { view } from '../core/views';
import * as child from './child-editor';
import { messagePerson } from './messages';
import * as all from './people-dialog';
import * as phone from './phone';
import * as profile from './profile';
import { renderSidebar } from './sidebar';
import * as subscribers from './subscribers';
import { renderFamily } from './view';

export function people(): void {
  const { openPeople } = all;
  const { openPerson } = profile;
  const { openChildEditor } = child;
  const { migrateSubscribersToContacts, toggleNewsletterSubscriber } = subscribers;
  view('family', renderFamily);
  provide({ renderSidebar, openPeople, openPerson, openPhone: phone.openPhone });
  provide({ migrateSubscribersToContacts, toggleNewsletterSubscriber });
  actions({
    addSubRow,
    toggleSub: ({ dataset: { email = '', subscribe } }) =>
      toggleNewsletterSubscriber(email, subscribe === 'true'),
    toggleContactNewsletter: withId(subscribers.toggleContactNewsletter),
    messagePerson: ({ dataset: { id = '', by = '' } }) => messagePerson(id, by),
  });
  actions({
    openPerson: withId(openPerson),
    ppToggle: withId(profile.ppToggle),
    sendMemory: withId(profile.sendMemory),
    savePerson: profile.savePerson,
    deletePerson: profile.deletePerson,
  });
  actions({
    openPeople,
    closePeople: all.closePeople,
    setPmCadence: withId(all.setPmCadence),
    addPmPersonRow: all.addPmPersonRow,
    removePmPersonRow: all.removePmPersonRow,
    choosePmRelation: all.choosePmRelation,
    flipPmSwitch: all.flipPmSwitch,
    invitePerson: all.invitePerson,
    savePeopleModal: all.savePeopleModal,
  });
  actions({
    openChildEditor: withId(openChildEditor),
    pickChildEditorPhoto: child.pickChildEditorPhoto,
    childPhotoPicked: (field) => child.childPhotoPicked(field as HTMLInputElement),
    editChildEditorPhoto: child.editChildEditorPhoto,
    saveChildFromModal: child.saveChildFromModal,
    deleteChildFromModal: child.deleteChildFromModal,
  });
  actions({ openPhone: phone.openPhone, closePhone: phone.closePhone, copyPhoneLink: phone.copyPhoneLink });
}

async function addSubRow(): Promise<void> {
  const email = await askText('Email address', 'grandma@example.com');
  if (!email?.trim()) return;
  if (!email.includes('@')) return toast('Enter a valid email');
  const name = await askText('Name', 'e.g. Grandma');
  if (name?.trim()) await subscribers.addNewsletterSubscriber(email, name);
}
