// The last pulls that brought something, for a parent who wonders why a notification came or didn't.

import type { Fields } from '../../../shared/ops-reducer/foreign';
import { _notifyQuietNow } from '../../core/family/quiet-hours';
import { _notifyCfg, state } from '../../core/state';
import { toSave } from '../../core/records/to-save';
import type { Arrivals } from '../arrivals';

const KEPT = 5;
const MOST_KINDS = 8;

export function rememberPull(ops: readonly Fields[], { myRole, news }: Arrivals, now = new Date()): void {
  const settings = _notifyCfg();
  const record = {
    at: now.toISOString(),
    pulled: ops.length,
    roles: distinct(ops.map(({ _role }) => (_role === undefined ? 'undef' : _role || 'blank'))),
    kinds: distinct(ops.map(({ kind }) => kind || 'moment')).slice(0, MOST_KINDS),
    my: myRole,
    nf: structuredClone(news),
    focus: document.hasFocus(),
    master: settings.master,
    quiet: _notifyQuietNow(settings, now),
  };
  state.config._notifDebug = [...(state.config._notifDebug ?? []), record].slice(-KEPT);
  toSave('config');
}

function distinct(values: readonly unknown[]): string[] {
  return [...new Set(values.map(String))];
}
