// Changes that overtook what they are about, because its delivery broke off and comes again. They wait here for it, on disk
// like everything that the relay no longer keeps, and are judged when it is here.

import { isFromCoParent } from '../../shared/ops-reducer/fold';
import { asId, isRecord, type Fields } from '../../shared/ops-reducer/foreign';
import { state } from '../core/state';
import { heldMoment } from '../sharing/about';
import { folderById } from '../sharing/folders';
import { kindOf } from '../sharing/kinds';
import { toSave } from './unsaved';

declare module '../../shared/document/config' {
  interface Config {
    _earlyChanges?: object[];
  }
}

/** What some of them are about will never come. */
const MOST = 2000;

/** Answers whether the change has to wait. */
export function waits(op: Fields): boolean {
  if (!isMissing(op)) return false;
  const waiting = (state.config._earlyChanges ?? []) as Fields[];
  if (!waiting.some((each) => each.id === op.id && each.ts === op.ts)) {
    state.config._earlyChanges = [...waiting, op].slice(-MOST);
    toSave('config');
  }
  return true;
}

/** What waited for the moment or folder that came with this op, in the order of its arrival. */
export function changesOf(op: Fields): Fields[] {
  const { kind, folder } = op;
  const isMoment = !kind || kind === 'health-op';
  const id = isMoment ? asId(op.id) : kind === 'folder-op' && isRecord(folder) ? asId(folder.id) : '';
  const waiting = (state.config._earlyChanges ?? []) as Fields[];
  const found = id ? waiting.filter((each) => subjectOf(each) === id) : [];
  if (!found.length) return found;
  state.config._earlyChanges = waiting.filter((each) => !found.includes(each));
  toSave('config');
  return found;
}

function isMissing(op: Fields): boolean {
  const { kind, folder } = op;
  const { config } = state;
  const id = subjectOf(op);
  // Only who made a folder may delete it, and that shows once it is here.
  if (kind === 'folder-op' && isRecord(folder) && folder._deleted && isFromCoParent(op))
    return !folderById(id) && !Object.hasOwn(config.deletedFolders ?? {}, id);
  if (!id || !kindOf(op)?.waits) return false;
  return !heldMoment(id) && !Object.hasOwn(config.deletedMoments ?? {}, id);
}

function subjectOf({ eventId, folder }: Fields): string {
  return asId(eventId) || asId(isRecord(folder) && folder.id);
}
