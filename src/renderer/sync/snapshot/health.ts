// The family's health on the parents' phones: records with a small picture each, and the latest doses.

import type { Moment } from '../../../shared/document';
import { _photoSrc } from '../../core/outbox';
import { doseGiven, isRecord } from '../../health/records';
import { nameOf, newestFirst } from './moments';
import { _thumbFor } from './thumbs';

const RECORDS = 300;
/** What a doctor or a school asks for, however long ago it was. */
const LASTING = ['allergy', 'immunisation'];
const DOSES = 60;
const PICTURE = { max: 700, quality: 66 };
/** Characters for the pictures of all records together. */
const PICTURES_ROOM = 3_000_000;

export async function healthRows(moments: readonly Moment[]) {
  const all = await newestFirst(moments.filter(isRecord));
  const records = all.filter(({ hkind = '' }, i) => i < RECORDS || LASTING.includes(hkind));
  const rows = records.map(healthRow);
  let room = PICTURES_ROOM;
  for (const [i, row] of rows.entries()) {
    if (room <= 0) break;
    const thumb = await _thumbFor(_photoSrc(records[i]?.photo), PICTURE);
    if (!thumb || thumb.length >= room) continue;
    row.thumb = thumb;
    room -= thumb.length;
  }
  return rows;
}

/** From the moments that may leave this computer, newest first. */
export function doseRows(moments: readonly Moment[]) {
  return moments
    .filter(({ type, med }) => type === 'medicine' && med)
    .slice(0, DOSES)
    .map((moment) => {
      const { id, kidId, ts } = moment;
      const { name = '', dose = '' } = doseGiven(moment) ?? {};
      return { id, kidId: kidId || null, kidName: nameOf(kidId), name, dose, ts: ts || 0 };
    });
}

function healthRow(record: Moment) {
  const { id, kidId, hkind, ts, growth, scope, photo, attachment } = record;
  return {
    id,
    kidId: kidId || null,
    kidName: nameOf(kidId),
    hkind: hkind || 'other',
    ts: ts || 0,
    title: record.title || '',
    text: record.text || '',
    vaccine: record.vaccine || '',
    nextDue: record.nextDue || '',
    severity: record.severity || '',
    growth: growth ?? null,
    scope: scope || 'private',
    updatedAt: record._healthUpdatedAt || 0,
    hasPhoto: !!photo,
    // The document itself stays here.
    hasDoc: !!attachment?.path,
    docName: attachment?.name || '',
    thumb: '',
  };
}
