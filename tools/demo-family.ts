// The sample family as its first phone holds it. The phone creates it on the relay, and sends all of it to each computer
// that joins, as a phone does for a newcomer.

import type { CalendarEvent, FamilyDocument, Folder, Moment } from '../src/shared/document';
import { Phone, createFamily, type Grant, type Item, type NewInvite, type SharedFolder } from './phone';
import type { LocalRelay } from './relay/server';
import { sampleClip } from './sample-clip';
import { addRecipePhotos, composeFamily, drawPicture, type Picture } from './sample-family';
import { sampleMail } from './sample-mail';

/** What is kept between two runs. */
export interface DemoFamily {
  phone: { grant: Grant; deviceId: string };
  folders: SharedFolder[];
  /** All that both parents see. */
  shared: Item[];
  /** What Hannah's computer has besides: no phone can send it. */
  own: OwnRecords;
}

export type OwnRecords = Omit<FamilyDocument, 'calendar' | 'inbox' | 'listOps' | 'dismissedEmails'> & {
  calendar: CalendarEvent[];
};

const deviceId = 'phone-hannah';

export async function createDemoFamily(relay: LocalRelay, now: Date, count?: number): Promise<DemoFamily> {
  const { document, pictures } = composeFamily(now, count);
  await addRecipePhotos(document);
  const children = document.family.map(({ id, name = '', dob }) => ({ id, name, dob }));
  const phone = await createFamily(relay, { deviceId, children });
  const folders = sharedFolders(document);
  const moments = document.events.filter((moment) => !isHannahs(moment, document));
  const shared = [
    ...recordsOf(document, folders, now.getTime()),
    ...(await publishLetters(phone, document, pictures)),
    ...(await Promise.all(moments.map((moment) => publish(phone, moment, pictures)))),
    ...(await receiveMail(relay, document, now.getTime())),
  ];
  // No snapshot: the relay would take the phone for the device that leads the family, and the computers for its archives.
  const { url, account, token, key, children: kids } = phone;
  const grant: Grant = { v: 1, url, account, token, key: key.toString('base64'), kids };
  return { phone: { grant, deviceId }, folders, shared, own: ownRecords(document) };
}

export function phoneOf({ phone: { grant, deviceId } }: DemoFamily, certificate: string): Phone {
  return new Phone(grant, certificate, { deviceId });
}

export async function inviteFrom(
  phone: Phone,
  door: 'archive' | 'coparent',
  family: DemoFamily,
): Promise<NewInvite> {
  // A join that broke off half-way may still hold the second parent's one place.
  if (door === 'coparent') await phone.call('POST', '/v1/coparent/revoke');
  return phone.invite(door, family.folders);
}

/** As the phone made it: Hannah's computer sends newcomers what came since. */
export async function sendCopy(phone: Phone, { shared }: DemoFamily): Promise<void> {
  await phone.push(shared);
}

function isPrivate({ scope }: { scope?: string }): boolean {
  return scope === 'private';
}

function isHannahs(moment: Moment, { config }: FamilyDocument): boolean {
  const { visibility = 'family' } = config.folderVisibility?.[moment.folderId ?? ''] ?? {};
  return isPrivate(moment) || visibility !== 'family';
}

function sharedFolders({ config }: FamilyDocument): SharedFolder[] {
  const isShared = ({ id, isSystem }: Folder) =>
    !isSystem && config.folderVisibility?.[id]?.visibility === 'family';
  return (config.folders ?? [])
    .filter(isShared)
    .map(({ id, name = '', icon = '', type = '' }) => ({ id, name, icon, type }));
}

function recordsOf(document: FamilyDocument, folders: SharedFolder[], ts: number): Item[] {
  const { config, family, people, lists, lettersCards, memory, calendar } = document;
  const op = (kind: string, id: string, fields: object): Item => ({
    kind,
    id: `${kind}-${id}`,
    ts,
    ...fields,
  });
  const list = (domain: string, id: string, fields: object) =>
    op('list-op', `${domain}-${id}`, { domain, ...fields });
  const domains = {
    todo: { containers: lists.todo.lists, items: lists.todo.items },
    shopping: { containers: lists.shopping.cats, items: lists.shopping.items },
    notes: { containers: [], items: lists.notes.items },
    recipes: { containers: lists.recipes.lists, items: lists.recipes.items },
    wishlist: { containers: lists.wishlist.lists, items: lists.wishlist.items },
  };
  const closed = new Set(
    Object.values(domains).flatMap(({ containers }) => containers.filter(isPrivate).map(({ id }) => id)),
  );
  const placeOf = ({ listId, catId }: { id: string; listId?: string; catId?: string }) =>
    listId ?? catId ?? '';
  return [
    op('names-op', 'names', { ...config.parentNames, familyName: config.familyName }),
    op('holiday-region-op', 'region', { region: config.holidayRegion, updatedAt: config.holidayRegionAt }),
    ...family.map((child) => op('family-op', child.id, { child })),
    ...people.map((person) => op('people-op', person.id, { person })),
    ...folders.map((folder) => op('folder-op', folder.id, { folder: { ...folder, visibility: 'family' } })),
    ...Object.entries(domains).flatMap(([domain, { containers, items }]) => [
      ...containers
        .filter((container) => !isPrivate(container))
        .map((container) => list(domain, container.id, { op: 'container', container })),
      ...items
        .filter((item) => !isPrivate(item) && !closed.has(placeOf(item)))
        .map((item) => list(domain, item.id, { op: 'item', item })),
    ]),
    ...Object.values(lettersCards.folders)
      .filter((folder) => !isPrivate(folder))
      .map((folder) => list('letters', folder.id, { op: 'folder', folder })),
    ...Object.entries(memory.senderRules).map(([email, rule]) =>
      list('memory', email, { op: 'memrule', rule: { ...rule, email } }),
    ),
    ...calendar.events.filter((event) => !isPrivate(event)).map((event) => ({ ...event, kind: 'calendar' })),
  ];
}

async function publishLetters(
  phone: Phone,
  { lettersCards }: FamilyDocument,
  pictures: Picture[],
): Promise<Item[]> {
  const letters = Object.values(lettersCards.items).filter((item) => !isPrivate(item));
  return Promise.all(
    letters.map(async (letter) => {
      const picture = pictures.find(({ path }) => path === letter.photo);
      if (picture) await phone.putMedia(letter.id, await drawPicture(picture), { private: false });
      const item = { ...letter, photo: picture ? 1 : '' };
      return { kind: 'list-op', id: `letter-${letter.id}`, domain: 'letters', op: 'item', item };
    }),
  );
}

async function publish(
  phone: Phone,
  { photo, _role, ...moment }: Moment,
  pictures: Picture[],
): Promise<Item> {
  if (moment.type === 'health-record') {
    const { addedAt: updatedAt, ...record } = moment;
    return { ...record, kind: 'health-op', updatedAt };
  }
  const picture = pictures.find(({ path }) => path === photo);
  if (!picture) return phone.publishMoment({ ...moment });
  if (!picture.clip) return phone.publishMoment({ ...moment }, { photo: await drawPicture(picture) });
  const { film, still } = await sampleClip();
  return phone.publishMoment({ ...moment }, { video: film, preview: still, mime: 'video/webm' });
}

/** Answers how the family dealt with it. */
async function receiveMail(relay: LocalRelay, { inbox }: FamilyDocument, ts: number): Promise<Item[]> {
  const triage: Item[] = [];
  for (const [i, mail] of (await sampleMail(inbox)).entries()) {
    const relayId = await relay.receive(mail);
    const { read, folderName } = inbox[i] ?? {};
    if (!relayId || !read) continue;
    const act = folderName ? 'file' : 'read';
    triage.push({
      kind: 'email-triage-op',
      id: `mail-${relayId}`,
      ts,
      relayId,
      act,
      who: 'admin',
      folderName,
    });
  }
  return triage;
}

function ownRecords(document: FamilyDocument): OwnRecords {
  const {
    config,
    events,
    calendar,
    inbox: _inbox,
    listOps: _ops,
    dismissedEmails: _dismissed,
    ...rest
  } = document;
  // This computer has made no backup yet.
  const { lastBackupAt: _backup, ...settings } = config;
  return {
    ...rest,
    config: { ...settings, onboard: { hidden: true } },
    events: events.filter((moment) => isHannahs(moment, document)),
    calendar: calendar.events.filter(isPrivate),
  };
}
