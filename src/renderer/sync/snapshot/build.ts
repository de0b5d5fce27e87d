// The one document that the family's own phones read. What isn't named here never reaches them, and of moments they get
// the words only: photos and videos they fetch from the relay.

import { wholeChild } from '../../../shared/ops-reducer/shared-records';
import type { Folder, Person } from '../../../shared/document';
import { isCarried } from '../../../shared/document/carried';
import { asTime } from '../../../shared/ops-reducer/foreign';
import { breathe, inSlices } from '../../core/breath';
import { state } from '../../core/state';
import { _deletedFoldersForSnapshot, folderItemCount } from '../../folders/rules';
import { referralCode } from '../../newsletter/referral-code';
import { personDob } from '../../people/birthdays';
import { newsletterRecipientContacts } from '../../people/recipients';
import { _folderIsLocalOnly, folderVisibility } from '../../sharing/folders';
import { withLacking } from '../../sharing/lacking';
import { _triageForWireDesk, mayLeave, sharedCalendarForSync } from '../../sharing/push-set';
import { deletions } from '../seed-changes';
import { _snapFit, SNAP_PLAIN_CAP } from './fit';
import { doseRows, healthRows } from './health';
import { snapshotLists } from './lists';
import { indexRows, nameOf, newestFirst, shedFiled, timelineRows } from './moments';
import { newsletterRows } from './newsletters';
import { bringPictures, shrinkPictures, sizeOf } from './pictures';
import { _thumbFor } from './thumbs';

/** Phones show these by themselves. */
const UNLISTED = ['timeline', 'health', 'letters'];
const DELETIONS = 2000;
/** Characters for the pictures of all letters and cards together. */
const LETTER_PICTURES_ROOM = 5_000_000;

export async function buildPhoneSnapshot(now = Date.now()) {
  const copy = withLacking(await familyForPhones(now));
  copy.newsletter = copy.newsletters.find(({ html }) => html) ?? null;
  const small = await shrinkPictures(copy, await sizeOf(copy), SNAP_PLAIN_CAP);
  // A handover adds its time.
  const size = await shedFiled(copy, small, SNAP_PLAIN_CAP - 100);
  const isMeasured = !(await bringPictures(copy));
  return isMeasured ? _snapFit(copy, size) : _snapFit(copy);
}

/** All that is here, in the form in which phones read it. */
export async function familyForPhones(now: number) {
  const forPhones = await inSlices(state.events, (moment) => (mayLeave(moment, 'own devices') ? moment : []));
  // With their pictures, which take the host a while the first time.
  const [kids, newsletters, lists, health] = await Promise.all([
    kidRows(),
    newsletterRows(state.newsletters),
    listsWithPictures(),
    healthRows(forPhones),
  ]);
  const { config } = state;
  const moments = await newestFirst(forPhones.filter(({ type }) => type !== 'health-record'));
  await breathe();
  const timeline = await timelineRows(moments, now);
  await breathe();
  const index = await indexRows(moments, now);
  const listed = (config.folders ?? []).filter(({ id }) => !UNLISTED.includes(id));
  const folders = [];
  for (const folder of listed) {
    await breathe();
    folders.push(folderRow(folder));
  }
  await breathe();
  return {
    v: 1,
    updatedAt: now,
    kids,
    timeline,
    index,
    calendar: calendar(),
    folders,
    deletedFolders: _deletedFoldersForSnapshot(config, now),
    people: state.people.map(personRow),
    coparent:
      config.parentNames?.coparent ||
      state.people.find(({ relationship }) => relationship === 'partner')?.name ||
      null,
    admin: config.parentNames?.admin || config.admin?.name?.trim().split(/\s/)[0] || '',
    familyName: config.familyName || '',
    holidayRegion: config.holidayRegion || '',
    holidayRegionAt: config.holidayRegionAt || 0,
    adminEmail: (config.admin?.email || config.parentEmail || '').trim().toLowerCase() || null,
    emailTriage: _triageForWireDesk(config.emailTriage, now),
    newsletter: null as (typeof newsletters)[number] | null,
    newsletters,
    subscriberCount: orElse(() => newsletterRecipientContacts().length, 0),
    lists,
    health,
    healthShare: config.healthShare ?? {},
    doses: doseRows(moments),
    code: orElse(referralCode, ''),
    // For the computer that speaks next.
    gone: deletedLately(),
  };
}

/** A backup that is put back elsewhere holds what was deleted since. */
function deletedLately() {
  const dates = sharedCalendarForSync().filter(({ _deleted }) => _deleted);
  const told = [
    ...deletions(),
    ...dates.map(({ id, updatedAt }) => ({ kind: 'calendar', id, updatedAt, _deleted: true, ts: updatedAt })),
  ];
  return told.toSorted((a, b) => asTime(b.ts) - asTime(a.ts)).slice(0, DELETIONS);
}

/** The children with their pictures as these travel. */
export async function kidRows() {
  const rows = [];
  for (const child of state.family) {
    const { photoData, ...told } = wholeChild(child);
    rows.push({ ...told, photo: photoData || (await _thumbFor(child.photo ?? '')) || '' });
  }
  return rows;
}

/** The due dates of private to-dos stay here with their lists. */
function calendar() {
  return sharedCalendarForSync()
    .filter(({ _deleted }) => !_deleted)
    .map((event) => ({
      id: event.id,
      date: event.date,
      time: event.time || '',
      timeEnd: event.timeEnd || '',
      title: event.title || '',
      notes: event.notes || '',
      kidId: event.kidId || null,
      kidName: nameOf(event.kidId),
      type: event.type || '',
      recurring: event.recurring || '',
      byWeekday: event.byWeekday ?? null,
      recEvery: event.recEvery ?? null,
      // Else phones would go on with a series that is over, and show the days that were called off.
      recUntil: event.recUntil ?? null,
      recSkip: event.recSkip ?? null,
      who: event.who || null,
      done: !!event.done,
      doneDates: event.doneDates ?? null,
      updatedAt: event.updatedAt || 0,
    }));
}

function folderRow({ id, name, icon, created_ts }: Folder) {
  const { visibility = 'family', parentIds = [] } = folderVisibility(id);
  return {
    id,
    name,
    icon: icon || '📁',
    // Of a folder that stays on this computer too: the phone says where its moments are.
    count: folderItemCount(id),
    visibility,
    created_ts: created_ts ?? null,
    sharedWith: parentIds.length,
    ...(_folderIsLocalOnly(id) && { reach: 'local' }),
  };
}

function personRow(person: Person) {
  const { id, name, relationship, email, phone, mobile, address, bdayLead, photo, updatedAt } = person;
  const dob = personDob(person);
  return {
    id,
    name,
    relationship: relationship || 'other',
    email: email || '',
    subscribed: !!person.canReceive && !!email,
    // Numbers that were typed on a computer stand in `mobile`.
    phone: phone || mobile || '',
    address: address || '',
    birthday: dob,
    dob,
    bdayLead: bdayLead ?? null,
    photo: photo || '',
    kids: (person.kids ?? []).map((kid) => ({ name: kid.name || '', dob: kid.dob || '' })),
    updatedAt: updatedAt || 0,
  };
}

async function listsWithPictures() {
  const lists = snapshotLists();
  let room = LETTER_PICTURES_ROOM;
  for (const item of lists.letters.items) {
    const thumb = room > 0 ? await _thumbFor(item.photo) : null;
    // Never the source: it is a path on this computer, or a picture in its full size. `bringPictures` sees to a lost one.
    const isLost = room > 0 && !thumb && isCarried(item.photo);
    if (!isLost) item.photo = thumb && thumb.length < room ? thumb : '';
    room -= thumb?.length ?? 0;
  }
  return lists;
}

/** One odd record must not keep everything else from the phones. */
function orElse<Value>(read: () => Value, otherwise: Value): Value {
  try {
    return read();
  } catch {
    return otherwise;
  }
}
