// Calls a parent back who walked away, once for each part that needs their click.

import type { QueueHead, SnapSummary } from '../../shared/bridge/snap-run';
import { toast } from '../core/basics';
import { _notifyQuietNow } from '../core/family/quiet-hours';
import { _notifyCfg } from '../core/state';
import { _snapNeeds, numberOf } from './parts';
import { _snapNeedWords } from './words';

/** By run and part. */
const _snapNudged = new Set<string>();

export function _snapNudge(run: SnapSummary): void {
  if (run.source !== 'window' || run.stands !== 'asks') return;
  const keyOf = ({ n }: QueueHead): string => `${run.runId}:${n}`;
  const [part] = _snapNeeds(run).filter((each) => !_snapNudged.has(keyOf(each)));
  const settings = _notifyCfg();
  // Not marked: it's told once the parent wants to hear of it.
  if (!part || !settings.master || _notifyQuietNow(settings)) return;
  _snapNudged.add(keyOf(part));
  const { title, body } = _snapNudgeText(part);
  if (document.hasFocus()) toast(`👻 ${title} — ${body}`);
  else void kinhaven.notify({ title, body }).catch(() => undefined);
}

function _snapNudgeText(part: QueueHead): { title: string; body: string } {
  const n = numberOf(part);
  if (part.autoStop === 'signed-out')
    return {
      title: 'Snapchat needs you',
      body: 'Sign in again in the Snapchat window — Kinhaven carries on from there.',
    };
  if (part.autoStop)
    return { title: 'Snapchat needs you', body: `Click Download on Part ${n} in the Snapchat window.` };
  return {
    title: 'Snapchat needs a click',
    body: `Part ${n}’s ${_snapNeedWords(part.reason)} — click Download on it again.`,
  };
}
