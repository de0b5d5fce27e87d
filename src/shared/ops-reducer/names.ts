// The family's names and its public-holiday region.

import type { Fold } from './fold';
import { asText, asTime, ensureMap, mapIn, type Fields } from './foreign';

const FAMILY_NAME_LENGTH = 60;
const REGION = /^[A-Z]{2}(-[A-Z0-9]{2,8})?$/;

export function namesOp(state: Fields, op: Fields, fold: Fold): boolean {
  const config = ensureMap(state, 'config');
  const held = mapIn(config, 'parentNames');
  config.parentNames = {
    admin: asText(op.admin) || asText(held.admin),
    coparent: asText(op.coparent) || asText(held.coparent),
  };
  if (typeof op.familyName === 'string') {
    const name = op.familyName.trim().slice(0, FAMILY_NAME_LENGTH);
    if (name) config.familyName = name;
    else delete config.familyName;
  }
  fold.effect({ persist: 'config' }, { render: 'settings' });
  return true;
}

export function holidayRegionOp(state: Fields, op: Fields, fold: Fold): boolean {
  const region = asText(op.region);
  if (region !== 'none' && !REGION.test(region)) return false;
  const at = asTime(op.updatedAt);
  const held = mapIn(state, 'config');
  const heldAt = asTime(held.holidayRegionAt);
  if (at < heldAt || (at === heldAt && region === held.holidayRegion)) return false;
  const config = ensureMap(state, 'config');
  config.holidayRegion = region;
  config.holidayRegionAt = at;
  fold.effect({ persist: 'config' }, { render: 'settings' }, { render: 'calendar' });
  return true;
}
