// What a parent does on her phone, at random, in the forms that phones write: what it changes it sends whole, as it has it.

import { CHILD_FIELDS, containersIn, SHARED_LISTS } from '../../../shared/ops-reducer/shared-records';
import { allFields, domainIn, IDS, type Deed, type Draw } from './fake-deeds';
import type { Op } from './fake-family';

/** In the areas of what is done on computers. Each answers the change that the phone tells. */
export function deedsOfPhone(phone: Op, name: string, ts: number, upTo: Draw): Deed[][] {
  const pick = <T>(list: readonly T[] | undefined): T | undefined => list?.[upTo(list.length)];
  const recent = (list: readonly Op[] | undefined): Op | undefined => pick(list?.slice(-2));
  const moment = pick((phone.events as Op[]).slice(-3));
  const folder = recent(phone.config.folders);
  const record = recent((phone.events as Op[]).filter(({ type }) => type === 'health-record'));
  const hidden = pick(Object.keys(phone['hidden']).filter((id) => phone['hidden'][id]));
  const eventId = moment?.id;
  const person = recent((phone.people as Op[]).filter(({ email }) => email));
  const child = `kid-${upTo(2)}`;
  const isHeld = (phone.family as Op[]).some(({ id }) => id === child);
  const health = {
    kind: 'health-op',
    title: name,
    scope: 'shared',
    updatedAt: ts,
    ts: new Date(ts).toISOString(),
  };
  const ofMoments: Deed[] = [
    () => ({ id: `m ${name}`, text: name, folderId: folder?.id ?? null, addedAt: ts }),
    () => moment && { kind: 'event-cap', eventId, text: name },
    () =>
      moment && {
        kind: 'event-folder',
        eventId,
        folderId: folder?.id ?? null,
        meta: pick([null, { kidId: name }]),
      },
    () => moment && { kind: 'event-del', eventId },
    () => ({ ...health, id: `hp ${name}` }),
    () => record && { ...health, id: record.id },
    // It makes a record private too, and may share it again.
    () => record && { kind: 'health-op', id: record.id, op: 'delete', updatedAt: ts },
    () => hidden && { ...health, id: hidden },
  ];
  const ofTheFamily: Deed[] = [
    () => folder && { kind: 'folder-op', folder: { id: folder.id, icon: pick(['🎓', '🎉', '🎨']) } },
    () => folder && { kind: 'folder-op', folder: { id: folder.id, _deleted: true } },
    () => isHeld && { kind: 'family-op', child: { id: child, [pick(CHILD_FIELDS)!]: name } },
    () => ({ kind: 'family-op', child: { id: child, ...allFields(name) } }),
    () => ({ kind: 'family-op', child: { id: child, _deleted: true } }),
    () => person && { kind: 'people-nl-op', email: person.email, subscribed: !person.canReceive },
    () => ({ kind: 'health-share-op', kidKey: child, scope: 'shared' }),
  ];

  const event = recent(phone.calendar.events);
  const { from: _from, ...date } = event ?? {};
  const ofTheCalendar: Deed[] = [
    () => ({ id: `e ${name}`, kind: 'calendar', title: name, scope: 'shared', updatedAt: ts }),
    () => event && { ...date, kind: 'calendar', title: name, updatedAt: ts },
    () => event && { id: event.id, kind: 'calendar', _deleted: true, updatedAt: ts },
  ];

  const domain = domainIn(name, upTo);
  const list = (op: Op): Op => ({ kind: 'list-op', domain, ...op });
  const { itemField } = SHARED_LISTS[domain];
  const store = phone.lists?.[domain] ?? {};
  const container = recent(containersIn(store));
  const isOn = (each: Op) => !itemField || containersIn(store).some(({ id }) => id === each[itemField]);
  const item = recent((store.items as Op[] | undefined)?.filter(isOn));
  const place = itemField && { [itemField]: container?.id };
  const ofLists: Deed[] = [
    () =>
      (container || !itemField) &&
      list({ op: 'item', item: { id: `${IDS[domain][0]}-${name}`, ...place, text: name, updatedAt: ts } }),
    () => item && list({ op: 'item', item: { ...item, text: name, updatedAt: ts } }),
    () => item && list({ op: 'item', item: { ...item, done: !item.done, updatedAt: ts } }),
    () => item && list({ op: 'del', itemId: item.id }),
    // When it was renamed stands beside the list alone.
    () =>
      container && list({ op: 'container', container: { ...pick([container, { id: container.id }]), name } }),
    () => container && list({ op: 'delContainer', containerId: container.id }),
  ];

  const { items = {}, folders = {} } = phone.lettersCards ?? {};
  const letter = recent(Object.values<Op>(items).filter(({ id }) => id.startsWith('lc-letter-')));
  const drawer = recent(Object.values(folders));
  const letters = (op: Op): Op => ({ kind: 'list-op', domain: 'letters', ...op });
  const ofLetters: Deed[] = [
    () =>
      letters({
        op: 'item',
        item: { id: `lc-letter-${name}`, text: name, folderId: drawer?.id ?? null, updatedAt: ts },
      }),
    () => letter && letters({ op: 'item', item: { ...letter, text: name, updatedAt: ts } }),
    () => letter && letters({ op: 'del', itemId: letter.id }),
    () => drawer && letters({ op: 'folder', folder: { ...drawer, name, updatedAt: ts } }),
  ];
  return [ofMoments, ofTheFamily, ofTheCalendar, ofLists, ofLetters];
}
