// How features reach each other by name. The page's spine, or a feature, calls what another feature brings without
// importing its screens: `provide({ openPeople })` there, `call('openPeople')` here. What no feature brings yet is
// simply absent: the call answers undefined and does nothing.
//
// A feature adds the names that it brings to the list in its own file:
//
//   declare module '../core/hooks' {
//     interface Hooks { openPeople(): void }
//   }

import type { Settling } from '../../shared/bridge/relay-account';
import type { Folder } from '../../shared/document/index';

export interface Hooks {
  // Sidebar and views
  renderSidebar(): void;
  renderFolderTabs(): void;
  ensureFolderView(folder: Folder): void;
  renderFolderView(folderId: string): void;
  updateInboxBadge(): void;
  showNudge(view: string): Promise<void>;
  // Start
  buildWelcomeDeck(): void;
  /** The morning briefing; done once it has hidden itself. */
  showWakeUpNudge(): Promise<void>;
  warmVoice(): void;
  rereadImportCaptions(): Promise<void>;
  processInboxAnalysisQueue(): Promise<void>;
  fetchInboxBlockedDesk(): Promise<void>;
  checkEmail(silent: boolean): Promise<void>;
  checkMailAtStart(): Promise<void>;
  wireMobileCapture(): void;
  /** Makes a computer that came into another account that family's own, and enters the app. */
  settleIn(arrival: Settling): Promise<void>;
  // Sync
  refreshSyncStatus(): Promise<{ active: 'relay' | 'folder' | null }>;
  syncNow(loud: boolean): Promise<void>;
  /** While it is held nothing goes out; done once a pass that was under way has ended. */
  holdSync(isHeld: boolean): Promise<void>;
  /** Shows that this computer has lost access to its family, or that it has it again (after joining anew too). */
  _setLockUi(lost: boolean): void;
  /** A refused request may mean lost access: asks the host, who alone decides that. */
  maybeShowDisconnected(): Promise<void>;
  /** The screen that says why access was lost and how it comes back. */
  showReconnect(): void;
  /** To call after each change of `_bgWork` (notices/background-work). */
  updateBgWorkBanner(): void;
  /** To call once `_sync.lostUntil` is known. */
  tellOfLost(): void;
}

type Provided = { [Name in keyof Hooks]?: Hooks[Name] };

const provided: Provided = {};

export function provide(hooks: Provided): void {
  for (const name of Object.keys(hooks))
    if (name in provided) throw new Error(`Two features bring "${name}"`);
  Object.assign(provided, hooks);
}

export function call<Name extends keyof Hooks>(
  name: Name,
  ...args: Parameters<Hooks[Name]>
): ReturnType<Hooks[Name]> | undefined {
  const hook = provided[name] as ((...args: unknown[]) => ReturnType<Hooks[Name]>) | undefined;
  return hook?.(...args);
}

export function isProvided(name: keyof Hooks): boolean {
  return name in provided;
}
