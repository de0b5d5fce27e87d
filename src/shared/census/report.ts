// The comparison of two censuses as a text of fixed layout.

import { isRecord, own } from '../ops-reducer/foreign';
import type { Census, MediaRow } from './census';
import type { ClassRow, Comparison, MediaComparison } from './compare';

export function formatReport(comparison: Comparison, before: unknown, after: unknown): string {
  const [old, now] = [censusIn(before), censusIn(after)];
  const lines = [header('BEFORE', old), header('AFTER ', now), '', ...dryRunBox(old, now)];
  if (comparison.unsound.length > 0 || !old || !now || !comparison.media) {
    return [...lines, ...unsound(comparison.unsound)].join('\n');
  }
  return [
    ...lines,
    ...table(comparison.classes),
    '',
    ...comparison.classes.flatMap(details),
    ...(comparison.classes.some(
      ({ lost, changed, gained }) => lost.length + changed.length + gained.length > 0,
    )
      ? ['']
      : []),
    ...mediaLines(comparison.media, old, now),
    '',
    ...(now.mediaWhereIsCache ? CACHE_WARNING : WHERE_WARNING),
    '',
    '  This report cannot see: a caption edited to a different string of the',
    '  same length. Everything else that could be lost is named above.',
    '',
    verdict(comparison),
  ].join('\n');
}

function censusIn(value: unknown): Census | null {
  return isRecord(value) ? (value as unknown as Census) : null;
}

function header(label: string, census: Census | null): string {
  if (!census) return `${label}: —`;
  const { app, host, view, account, device, at } = census;
  const taken = at ? ` · ${isoTime(at)}` : '';
  return (
    `${label}: ${app || host || 'unknown'} · view=${view || 'unknown'} · account ${account || '—'}` +
    ` · device ${String(device || '—').slice(0, 8)}${taken}`
  );
}

function isoTime(at: number): string {
  const date = new Date(at);
  return Number.isNaN(date.getTime()) ? String(at) : date.toISOString();
}

function dryRunBox(before: Census | null, after: Census | null): string[] {
  if (!before?.dryRun && !after?.dryRun) return [];
  return [
    `╭─ ⚠️  DRY RUN — NOT A DEVICE ${'─'.repeat(45)}`,
    ...(before?.dryRun ? [`│  BEFORE: ${before.dryRun}`] : []),
    ...(after?.dryRun ? [`│  AFTER : ${after.dryRun}`] : []),
    '│  No phone ran, no op replayed, no byte moved. A green here means the',
    '│  SHAPES line up — it is a pre-flight, and it does not retire the',
    '│  rehearsal on the testing account or the window itself.',
    `╰${'─'.repeat(74)}`,
    '',
  ];
}

function unsound(reasons: string[]): string[] {
  return [
    'VERDICT: UNSOUND — this pair cannot be reconciled, and no count below would mean anything.',
    ...reasons.map((reason) => `  · ${reason}`),
    '',
    '  The sound comparison for the flip is DESKTOP BEFORE → PHONE AFTER:',
    '  both sides authority, both sides the whole family.',
  ];
}

function table(classes: ClassRow[]): string[] {
  const width = Math.max(12, ...classes.map(({ name }) => name.length));
  return [
    `${'PER TYPE — in → out'.padEnd(width + 2)}  in    out   lost  new   chg`,
    ...classes.map((row) => {
      const numbers = [row.before, row.after, row.lost.length, row.gained.length, row.changed.length];
      const columns = numbers.map((number) => String(number ?? '—').padStart(5)).join('');
      return `  ${row.name.padEnd(width)}${columns}${mark(row)}`;
    }),
  ];
}

function mark(row: ClassRow): string {
  if (row.blocking > 0) return ' ✗';
  if (row.lostWindowed?.length) return ' ⓘ';
  return row.gained.length > 0 ? ' +' : ' ✓';
}

function details(row: ClassRow): string[] {
  const outside = row.lostWindowed ?? [];
  if (row.blocking === 0 && row.gained.length === 0 && outside.length === 0) return [];
  const lines = [`  ${row.name}`, ...row.problems.map((problem) => `      ⚠️  ${problem}`)];
  if (row.fieldsGone?.length) {
    lines.push(
      `      ⚠️  FIELD DROPPED by the flip: ${row.fieldsGone.join(', ')}` +
        '  ← read this before the id list; one dropped field changes every row',
    );
  }
  if (row.fieldsNew?.length) {
    lines.push(
      `      ·   field added by the flip: ${row.fieldsNew.join(', ')}` +
        '  (benign denormalisation? add it to HOST_SHAPE in census WITH a reason)',
    );
  }
  lines.push(...row.lost.map((id) => `      LOST     ${id}`));
  if (outside.length > 0) {
    lines.push(
      `      ⓘ   ${outside.length} present BEFORE and not AFTER — advisory, not a loss: ${row.windowed}`,
      ...outside.map((id) => `      outside  ${id}`),
    );
  }
  return [
    ...lines,
    ...row.changed.map((id) => `      CHANGED  ${id}`),
    ...row.gained.map(
      (id) => `      new      ${id}   (advisory — a capture during the window is legitimate)`,
    ),
  ];
}

function mediaLines(media: MediaComparison, before: Census, after: Census): string[] {
  const tier = (census: Census, id: string) => {
    const row = own(census.media, id) as MediaRow | undefined;
    return `${row?.t}/ed${row?.ed}`;
  };
  const typeOf = (id: string) => (own(before.media, id) as MediaRow | undefined)?.t || '?';
  return [
    `MEDIA MANIFEST — ${count(before.media)} ids in, ${count(after.media)} out`,
    ...media.lost.map((id) => `      LOST     ${id}   (${typeOf(id)})`),
    ...media.retiered.map((id) => `      RETIER   ${id}   ${tier(before, id)} → ${tier(after, id)}`),
    ...media.nowhere.map((id) => `      NOWHERE  ${id}   the AFTER host can see no copy of these bytes`),
    ...media.gained.map((id) => `      new      ${id}`),
    ...(media.blocking === 0 ? ['      every id in survived, at the same tier ✓'] : []),
  ];
}

function count(map: object | undefined): number {
  return Object.keys(map ?? {}).length;
}

const CACHE_WARNING = [
  '  ⚠️⚠️ THE MEDIA QUESTION IS NOT ANSWERED ABOVE. The AFTER host keeps a',
  '     working-set CACHE, not the archive — it evicts originals on purpose, and',
  '     under phone authority the relay IS the archive. The counts above say the',
  '     moments survived; only `tools/reconcile --r2` says the BYTES did.',
];

const WHERE_WARNING = [
  '  ⚠️ Where the bytes ARE is only as good as what each host looked at.',
  '     A census with no `where` did not look — that is not "the bytes are gone".',
  '     Join this against R2 (tools/reconcile --r2) before believing an archive is complete.',
];

function verdict({ blocking, gained }: Comparison): string {
  if (blocking > 0) return `VERDICT: NOT RECONCILED — ${blocking} discrepancy(ies) above`;
  const more = gained > 0 ? `  (${gained} new item(s) during the window — named above, advisory)` : '';
  return `VERDICT: RECONCILED ✓${more}`;
}
