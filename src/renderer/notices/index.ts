// What the app says by itself, above the views: lost access, the relay's notice, work in the background, suggestions.

import { actions } from '../core/actions';
import { provide } from '../core/hooks';
import { updateBgWorkBanner } from './background-work';
import { showWakeUpNudge } from './briefing';
import { watchDisk } from './disk-notice';
import * as access from './lost-access';
import { updateMissingInBackup } from './missing-in-backup';
import { dismissNudge, followNudge, hideBar } from './nudge-bar';
import { closeLost, tellOfLost } from './phones-lost';
import { watchRelayNotice } from './relay-notice';
import './notices.css';
import { giveRoomBack, watchRoom } from './room';
import { showNudge } from './view-suggestions';

export function notices(): void {
  const { _setLockUi, maybeShowDisconnected, showReconnect, dismissDisconnected } = access;
  provide({
    _setLockUi,
    maybeShowDisconnected,
    showReconnect,
    updateBgWorkBanner() {
      updateBgWorkBanner();
      updateMissingInBackup();
    },
    tellOfLost,
    showWakeUpNudge,
    showNudge,
    leaveMessage() {
      hideBar();
      giveRoomBack();
    },
  });
  actions({
    showReconnect,
    dismissDisconnected,
    closeLost,
    followNudge,
    dismissNudge,
  });
  watchDisk();
  watchRelayNotice();
  watchRoom();
}
