// The whole family as one document, for the phone that takes over from this computer. It tells of media and documents,
// but holds none, and no path of this computer.

import type { Lists, Moment, SharedListItems } from '../../../shared/document';
import { asId } from '../../../shared/ops-reducer/foreign';
import { carriedIn } from '../../core/records/carried';
import { state } from '../../core/state';
import { mayLeave } from '../../sharing/push-set';
import { knownNames } from '../seed-corpus';
import { kidRows } from './build';
import { nameOf, type Captioned } from './moments';
import { issueRow } from './newsletters';

/** What the audit looks at. */
interface Handover {
  events: readonly { [field: string]: unknown }[];
  calendar: object;
  lettersCards: { items: { [id: string]: { id?: string; photo?: unknown } } };
}

const FINDINGS_TOLD = 3;
/** As JSON writes them: a backslash is two characters there. */
const PATHS = /"(?:\/(?:Users|home|var|private)\/|[A-Za-z]:(?:\/|\\\\))/;

/** `flipAt` is the stamp by which the phones know the documents of one handover. */
export async function buildFlipPayload(flipAt: number) {
  const stored = await kinhaven.calendar.get();
  const names = knownNames() ?? { admin: '', coparent: '' };
  const fs = {
    events: state.events
      .filter((moment) => mayLeave(moment, 'own devices'))
      .map((moment) => _flipCleanEvent(moment, nameOf)),
    calendar: {
      events: stored.events.map((event) => withName(event, nameOf)),
      deleted: Object.fromEntries(stored.deleted.filter(({ id }) => id).map(({ id, at }) => [id, at || 0])),
    },
    family: await kidRows(),
    lists: {},
    people: await contacts(),
    newsletters: state.newsletters.map(issueRow),
    lettersCards: letters(),
    memory: { senderRules: state.memory?.senderRules ?? {} },
    config: settings(names),
  };
  const findings = _flipViolations(fs);
  if (findings.length) return { error: refusal(findings) };
  return {
    v: 2,
    flip: flipAt,
    at: Date.now(),
    fs,
    lists: lists(),
    parentNames: names,
    kids: state.family.map(({ id, name, dob = '' }) => ({ id, name, dob })),
    setupComplete: true,
  };
}

/** What of a moment travels: 1 stands for a picture or film that the phone gets from the relay. */
export function _flipCleanEvent(
  moment: Moment,
  kidName: (id: string) => string,
): { [field: string]: unknown } {
  const { caption, text, photo, video, origPhoto, photoEdited, attachment } = moment as Captioned;
  const clean: { [field: string]: unknown } = { ...withName(moment, kidName), text: text || caption || '' };
  if (photo) clean['photo'] = 1;
  if (video) clean['video'] = 1;
  if (attachment) Object.assign(clean, { hasDoc: !!attachment.path, docName: attachment.name || '' });
  for (const field of ['caption', 'origPhoto', 'poster', 'photoData', 'thumb']) delete clean[field];
  if (attachment) delete clean['attachment'];
  if (photoEdited && origPhoto) clean['origPhoto'] = 1;
  return clean;
}

/** What must never leave this computer and is in the document all the same. */
export function _flipViolations({ events, calendar, lettersCards }: Handover): string[] {
  const findings: string[] = [];
  for (const event of events)
    for (const field of ['photo', 'video', 'origPhoto'])
      if (event[field] && typeof event[field] === 'string')
        findings.push(`event ${asId(event['id'])} carries a ${field} string`);
  for (const [id, { photo }] of Object.entries(lettersCards.items))
    if (typeof photo === 'string' && photo.length > 4)
      findings.push(`letter item ${id} carries photo bytes/path`);
  try {
    const text = JSON.stringify([events, calendar, lettersCards]);
    if (text.includes('data:image')) findings.push('embedded image bytes in events/calendar/letters');
    if (PATHS.test(text)) findings.push('an absolute path in events/calendar/letters');
  } catch (error) {
    findings.push(`document does not serialise: ${(error as Error).message}`);
  }
  return findings;
}

function refusal(findings: readonly string[]): string {
  const more = findings.length - FINDINGS_TOLD;
  const told = findings.slice(0, FINDINGS_TOLD).join(' · ');
  return `The handover document failed its own audit: ${told}${more > 0 ? ` (+${more} more)` : ''}`;
}

function withName<Item extends { kidId?: string | null }>(
  item: Item & { kidName?: string },
  kidName: (id: string) => string,
): Item {
  return item.kidId && !item.kidName ? { ...item, kidName: kidName(item.kidId) } : { ...item };
}

/** One whose picture can't be read goes without: the phones keep what they aren't told. */
function contacts() {
  const people = state.people.filter(({ id }) => id);
  return Promise.all(
    people.map(async ({ photo, ...person }) => {
      const picture = photo && (await carriedIn(photo));
      return { ...person, ...(picture && { photo: picture }) };
    }),
  );
}

function letters() {
  const { items, folders } = structuredClone(state.lettersCards);
  for (const item of Object.values(items)) if (item.photo) item.photo = 1;
  return { items, folders };
}

function settings(parentNames: object) {
  const { config } = state;
  return {
    parentNames,
    familyName: config.familyName || '',
    emailTriage: config.emailTriage ?? {},
    healthShare: config.healthShare ?? {},
    folders: (config.folders ?? []).map(({ id, name, icon, created_ts }) => ({
      id,
      name,
      icon: icon || '📁',
      created_ts: created_ts ?? null,
    })),
    folderVisibility: config.folderVisibility ?? {},
    deletedFolders: config.deletedFolders ?? {},
    deletedPeople: config.deletedPeople ?? {},
    mediaRequests: {},
    _pendingFolderFiles: {},
  };
}

/** Private ones too: the phone is the family's copy from now on. */
function lists() {
  const { todo, shopping, notes, recipes, wishlist } = structuredClone(state.lists);
  for (const item of [...recipes.items, ...notes.items]) item.photo = '';
  return { todo, shopping, notes, recipes, wishlist } satisfies Pick<Lists, keyof SharedListItems>;
}
