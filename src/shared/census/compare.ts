// Did a family come through a change whole? Two censuses of it, compared.

import { asId, isRecord, mapIn, own, type Fields } from '../ops-reducer/foreign';
import { CENSUS_V, type Census, type CensusClass, type MediaRow } from './census';
import { HOST_SHAPE } from './fingerprint';

export interface Comparison {
  /** Why the two can't be compared. */
  unsound: string[];
  classes: ClassRow[];
  media: MediaComparison | null;
  blocking: number;
  /** New records; captures made in the meantime are fine. */
  gained: number;
  ok: boolean;
}

export interface ClassRow {
  name: string;
  before: number | null;
  after: number | null;
  lost: string[];
  gained: string[];
  changed: string[];
  problems: string[];
  fieldsGone?: string[];
  fieldsNew?: string[];
  notCompared: string[];
  windowed: string;
  /** Gone from a class of which one host keeps only a part. */
  lostWindowed?: string[];
  blocking: number;
}

export interface MediaComparison {
  lost: string[];
  retiered: string[];
  /** The host looked and saw no copy. */
  nowhere: string[];
  gained: string[];
  blocking: number;
}

export function compareCensus(before: unknown, after: unknown): Comparison {
  const unsound = [...faultsOf('before', before), ...faultsOf('after', after)];
  if (isRecord(before) && isRecord(after) && before.account && after.account) {
    if (before.account !== after.account) unsound.push(differentAccounts(before.account, after.account));
  }
  if (unsound.length > 0) {
    return { unsound, classes: [], media: null, blocking: 0, gained: 0, ok: false };
  }
  const [old, now] = [whole(before as Fields), whole(after as Fields)];
  const names = new Set([...Object.keys(old.classes), ...Object.keys(now.classes)]);
  const classes = [...names].toSorted().map((name) => compareClass(name, old, now));
  const media = compareMedia(old, now);
  const blocking = classes.reduce((sum, row) => sum + row.blocking, media.blocking);
  const gained = classes.reduce((sum, row) => sum + row.gained.length, 0);
  return { unsound, classes, media, blocking, gained, ok: blocking === 0 };
}

/** Censuses come from files: one without its maps has counted nothing. */
function whole(census: Fields): Census {
  return {
    ...census,
    classes: mapIn(census, 'classes'),
    media: mapIn(census, 'media'),
  } as unknown as Census;
}

function faultsOf(label: string, census: unknown): string[] {
  if (!isRecord(census)) return [`${label}: not a census`];
  const faults: string[] = [];
  if (census.v !== CENSUS_V) {
    faults.push(`${label}: census format v${String(census.v)}, this tool speaks v${CENSUS_V}`);
  }
  if (census.view !== 'authority') {
    faults.push(
      `${label}: view=${asId(census.view) || 'unknown'} — only an AUTHORITY census can be reconciled. ` +
        "A projection is a capped read-model of somebody else's archive, so a shrink is not evidence of loss " +
        'and a match is not evidence of success.',
    );
  }
  return faults;
}

function differentAccounts(before: unknown, after: unknown): string {
  return (
    `accounts differ (${String(before)} → ${String(after)}) — the flip keeps accountId, so two accounts means ` +
    "these are two different families, not two moments in one family's life."
  );
}

function compareClass(name: string, old: Census, now: Census): ClassRow {
  const before = own(old.classes, name) as CensusClass | undefined;
  const after = own(now.classes, name) as CensusClass | undefined;
  const ids = compareIds(before?.items ?? {}, after?.items ?? {}, (a, b) => a === b);
  const row: ClassRow = {
    name,
    before: before?.n ?? null,
    after: after?.n ?? null,
    ...ids,
    problems: problemsOf(before, after),
    notCompared: [...new Set([...(before?.notCompared ?? []), ...(after?.notCompared ?? [])])].toSorted(),
    windowed: before?.windowed || after?.windowed || '',
    blocking: 0,
  };
  if (before && after && !before.absent && !after.absent) {
    row.fieldsGone = missingFrom(after.fields, before.fields);
    row.fieldsNew = missingFrom(before.fields, after.fields);
  }
  if (row.windowed) {
    row.lostWindowed = row.lost;
    row.lost = [];
  }
  row.blocking = row.lost.length + row.changed.length + row.problems.length;
  return row;
}

function problemsOf(before: CensusClass | undefined, after: CensusClass | undefined): string[] {
  const sides = [
    ['BEFORE', before],
    ['AFTER', after],
  ] as const;
  const problems: string[] = [];
  for (const [side, census] of sides) {
    if (!census) problems.push(`class absent from the ${side} census — this host never counted it`);
  }
  for (const [side, census] of sides) {
    if (census?.absent) problems.push(`${side}: ${census.why || 'not counted'}`);
  }
  for (const [side, census] of sides) {
    if (census?.dupes?.length) problems.push(`${side} holds duplicate ids: ${census.dupes.join(', ')}`);
  }
  for (const [side, census] of sides) {
    if (census?.unkeyed) {
      problems.push(`${side} holds ${census.unkeyed} row(s) with no id — untrackable across the flip`);
    }
  }
  return problems;
}

function missingFrom(others: string[], fields: string[]): string[] {
  return fields.filter((field) => !others.includes(field) && !HOST_SHAPE.has(field));
}

function compareMedia(old: Census, now: Census): MediaComparison {
  const sameTier = (a: MediaRow, b: MediaRow) => a.t === b.t && a.ed === b.ed;
  const { lost, changed: retiered, gained } = compareIds(old.media, now.media, sameTier);
  const nowhere = Object.keys(old.media)
    .filter((id) => {
      const where = (own(now.media, id) as MediaRow | undefined)?.where;
      return !now.mediaWhereIsCache && where && Object.keys(where).length === 0;
    })
    .toSorted();
  return { lost, retiered, nowhere, gained, blocking: lost.length + retiered.length + nowhere.length };
}

function compareIds<T>(
  before: { [id: string]: T },
  after: { [id: string]: T },
  same: (a: T, b: T) => boolean,
): { lost: string[]; gained: string[]; changed: string[] } {
  const ids = Object.keys(before).toSorted();
  return {
    lost: ids.filter((id) => !Object.hasOwn(after, id)),
    gained: Object.keys(after)
      .filter((id) => !Object.hasOwn(before, id))
      .toSorted(),
    changed: ids.filter((id) => Object.hasOwn(after, id) && !same(before[id]!, after[id]!)),
  };
}
