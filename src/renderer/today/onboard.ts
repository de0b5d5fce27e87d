// The steps that set up a family's hub, and how they tick themselves off.

import type { Config } from '../../shared/document';
import { saveConfig, state } from '../core/state';
import { isPhone } from '../sharing/other-computers';
import { keepsArchive } from '../sharing/stays-here';

export interface OnboardStep {
  id: 'install' | 'phone' | 'coparent' | 'import';
  icon: string;
  label: string;
  hint?: string;
  /** The action behind its button, or the view that it opens. */
  button?: { label: string; action: string; view?: string };
  skippable?: boolean;
}

export const ONBOARD_STEPS: readonly OnboardStep[] = [
  { id: 'install', icon: '💻', label: 'Install Kinhaven on this computer' },
  {
    id: 'phone',
    icon: '📱',
    label: 'Add your phone',
    hint: 'Capture moments anywhere — they land back here.',
    button: { label: 'Show the code', action: 'openPhone' },
  },
  {
    id: 'coparent',
    icon: '👪',
    label: 'Invite your co-parent or partner',
    hint: 'Optional — share chosen folders, calendar and health.',
    button: { label: 'Invite', action: 'openCoParentInvite' },
    skippable: true,
  },
  {
    id: 'import',
    icon: '📥',
    label: 'Bring your photos home',
    hint: 'Import your history from Google Photos or Snapchat.',
    button: { label: 'Import', action: 'switchView', view: 'data' },
  },
];

/** The relay is asked for the family's devices at most so often. */
const DETECT_EVERY = 600_000;

let _obDetectAt = 0;

/** What the family has done of it; changed in place and saved with the settings. */
export function _onboard(): NonNullable<Config['onboard']> {
  return (state.config.onboard ??= {});
}

export function isStepDone(id: OnboardStep['id']): boolean {
  return id === 'install' || !!_onboard()[id];
}

/** The steps as this computer has them: one that joined a family can't invite to it. */
export function stepsHere(): readonly OnboardStep[] {
  if (!state.config.isCoParent && !keepsArchive()) return ONBOARD_STEPS;
  return ONBOARD_STEPS.map((step) =>
    step.id === 'coparent'
      ? { id: step.id, icon: step.icon, label: 'Connected to your family', skippable: true }
      : step,
  );
}

/** The next look at the family's devices happens at once. */
export function forgetDetection(): void {
  _obDetectAt = 0;
}

/** Ticks the phone and the co-parent off when the relay knows their devices; answers whether it ticked anything. */
export async function _onboardAutoDetect(now = Date.now()): Promise<boolean> {
  const done = _onboard();
  if (done.hidden || (done['phone'] && done['coparent']) || now - _obDetectAt < DETECT_EVERY) return false;
  _obDetectAt = now;
  const answer = await kinhaven.relay.devices().catch(() => undefined);
  if (!answer?.ok) return false;
  const others = Object.keys(answer.devices).filter((id) => id !== answer.self);
  const changed = state.config.isCoParent ? tickCoParents(others) : tickAdmins(others);
  if (changed) await saveConfig();
  return changed;
}

function tickAdmins(others: readonly string[]): boolean {
  const phone = tick('phone', others.some(isPhone));
  return tick('coparent', !others.every(isPhone)) || phone;
}

/** The phones that were in the family before this computer are the admin's. */
function tickCoParents(others: readonly string[]): boolean {
  const { config } = state;
  let changed = false;
  if (!config._obPhoneFix) {
    // Earlier versions took the admin's phone for this parent's.
    if (_onboard()['phone'] === 'auto') _onboard()['phone'] = '';
    config._obPhoneFix = changed = true;
  }
  if (!Array.isArray(config._obDeviceBaseline)) {
    config._obDeviceBaseline = [...others];
    changed = true;
  }
  const known = config._obDeviceBaseline;
  const phone = tick(
    'phone',
    others.some((id) => isPhone(id) && !known.includes(id)),
  );
  return tick('coparent', true) || phone || changed;
}

function tick(id: 'phone' | 'coparent', isThere: boolean): boolean {
  const done = _onboard();
  if (!isThere || done[id]) return false;
  done[id] = 'auto';
  return true;
}
