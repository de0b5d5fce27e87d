// Small operations that every screen uses, and the page's own line to the error log.

import type { Child, Role } from '../../shared/document/index';
import { state } from './state';
import { _sync } from './sync-state';

/** The whole page is drawn this much larger than its layout. Pointer and box positions are in drawn pixels. */
export const PAGE_ZOOM = 1.12;

export type Screen = 's-welcome' | 's-disconnected' | 's-start-own' | 's-join-family' | 's-main';

/** A child, or a parent whom a moment is about. */
export type Someone = Child & { adult?: true };

export function $<E extends HTMLElement = HTMLElement>(id: string): E | null {
  return document.getElementById(id) as E | null;
}

/** What stands in a field, without the blanks around it. */
export function valueOf(id: string): string {
  return $<HTMLInputElement>(id)?.value.trim() ?? '';
}

/** The id of a moment, a letter, a contact or an inbox item made here. Ops and list items take `_lid`. */
export function uid(): string {
  return crypto.randomUUID();
}

export function kidById(id: string | null | undefined): Someone | undefined {
  if (id === 'adult:admin') return { id, name: _whoName('admin'), adult: true };
  if (id === 'adult:coparent') return { id, name: _whoName('coparent'), adult: true };
  return state.family.find((child) => child.id === id);
}

/** Which parent this computer belongs to. */
export function myRole(): Role {
  return state.config.isCoParent ? 'coparent' : 'admin';
}

/** A parent's display name. */
export function _whoName(role: Role): string {
  const { parentNames, admin } = state.config;
  if (role === 'coparent') {
    const partner = state.people.find((person) => person.relationship === 'partner');
    return parentNames?.coparent || partner?.name || 'Co-parent';
  }
  return parentNames?.admin || admin?.name || 'Admin';
}

/** The other parent, as this computer's parent calls them. */
export function _otherParentName(): string {
  const { isCoParent, parentNames } = state.config;
  if (isCoParent) return parentNames?.admin || 'Your co-parent';
  const partner = state.people.find(({ relationship }) => relationship === 'partner');
  return parentNames?.coparent || partner?.name || 'Your co-parent';
}

export function showScreen(id: Screen): void {
  for (const screen of document.querySelectorAll('.screen'))
    screen.classList.toggle('active', screen.id === id);
}

export const HERE_ONLY = 'on this computer only';

export function saysHereOnly(message: string): boolean {
  return message.toLowerCase().includes(HERE_ONLY);
}

/**
 * Shows a short message. `sync` marks one that says that the family got something: while this computer is cut off from
 * the family's account the message takes that back, unless it does so already.
 */
export function toast(message: string, { sync = false } = {}): void {
  const line = $('toast');
  if (!line) return;
  const cutOff = sync && !!_sync.relay.authLost && !saysHereOnly(message);
  line.textContent = cutOff ? `${message} — ${HERE_ONLY} until it reconnects` : message;
  line.classList.add('show');
  clearTimeout(toastHides);
  // More than a few words take longer to read.
  const stays = message.length > FEW_WORDS ? 5200 : cutOff ? 4200 : 2600;
  toastHides = setTimeout(() => line.classList.remove('show'), stays);
}

/** In letters: less than a line. */
const FEW_WORDS = 45;

let toastHides: ReturnType<typeof setTimeout> | undefined;

/** "just now", "5 min ago", "3h 20m ago", "2 days ago" */
export function agoText(time: string | number, now = Date.now()): string {
  const minutes = Math.floor((now - new Date(time).getTime()) / 60_000);
  if (minutes < 1) return 'just now';
  if (minutes < 60) return `${minutes} min ago`;
  const hours = Math.floor(minutes / 60);
  return hours < 48 ? `${hours}h ${minutes % 60}m ago` : `${Math.floor(hours / 24)} days ago`;
}

/** From now on stray failures of the page reach the host's error log. They still show on the console. */
export function captureErrors(page: Window = window): void {
  page.addEventListener('error', ({ message, filename, lineno }) => {
    // What follows a size that changes again at once is done with the next picture: nothing has failed. And what the browser
    // doesn't tell the page it tells the host.
    if (message?.startsWith('ResizeObserver loop') || message === 'Script error.') return;
    _diagCapture('renderer', `${message || 'error'} @ ${filename || '?'}:${lineno || 0}`);
  });
  page.addEventListener('unhandledrejection', ({ reason }) =>
    _diagCapture('renderer-promise', reasonText(reason)),
  );
}

/** Sends one line to the error log, at most one every five seconds: a failure in a loop must not fill it. */
export function _diagCapture(source: string, message: unknown): void {
  const now = Date.now();
  if (now - _diagLastLog < 5000) return;
  _diagLastLog = now;
  try {
    void kinhaven.relay.diagLogError(source, String(message).slice(0, 2000));
  } catch {
    // There is nobody left to tell.
  }
}

let _diagLastLog = 0;

/** Runs one of several things that don't depend on each other: its failure is logged and the others go on. */
export async function attempt(what: string, run: () => unknown): Promise<void> {
  try {
    await run();
  } catch (error) {
    console.error(`${what}:`, error);
    _diagCapture('renderer', `${what}: ${reasonText(error)}`);
  }
}

/** What went wrong, for a parent. */
export function reasonOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

function reasonText(reason: unknown): string {
  const { stack, message } = (reason ?? {}) as { stack?: string; message?: string };
  return String(stack || message || reason);
}
