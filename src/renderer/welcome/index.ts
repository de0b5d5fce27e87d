// How a computer comes into a family: the welcome screen, joining by invite, starting a family of one's own, the tour,
// and the links that lead there.

import { actions } from '../core/actions';
import { $, showScreen } from '../core/basics';
import { provide } from '../core/hooks';
import { returnToFamily } from '../core/family/left-families';
import { joinExistingFamily, settleIn } from './join';
import { _fmtAccessCode, _joinDoorForThisMachine, joinBack, openJoinDoor } from './join-screen';
import { followLinkSoon } from './links';
import { _soPick, beginOwn, doStartOwn, startOwnKinhaven } from './start-own';
import { endTour, tourBackupNow, tourPhone, tourStep } from './tour';
import { buildWelcomeDeck } from './welcome';
import './welcome.css';

export function welcome(): void {
  // The first screen that boot chooses would cover whatever a link had opened before it.
  const chosen = new Promise<void>((resolve) => {
    provide({
      buildWelcomeDeck() {
        buildWelcomeDeck();
        resolve();
      },
    });
    const main = $('s-main');
    if (main) new MutationObserver(() => resolve()).observe(main, { attributeFilter: ['class'] });
  });
  provide({ settleIn: (arrival) => (arrival.by === 'own' ? beginOwn(arrival) : settleIn(arrival)) });
  kinhaven.onProtocolLink((link) => void chosen.then(() => followLinkSoon(link)));
  actions({
    // Without a door: the one for this computer.
    openJoinDoor: ({ dataset }) => openJoinDoor(dataset['door'] ?? _joinDoorForThisMachine()),
    _fmtAccessCode: (field) => _fmtAccessCode(field as HTMLInputElement),
    joinExistingFamily,
    joinBack,
    returnToFamily,
    startOwnKinhaven,
    _soPick: (radio) => _soPick((radio as HTMLInputElement).value as 'all'),
    doStartOwn: (button) => doStartOwn(button as HTMLButtonElement),
    startOwnBack: () => showScreen('s-disconnected'),
    tourStep: ({ dataset }) => tourStep(dataset['by'] === '-1' ? -1 : 1),
    endTour,
    tourPhone,
    tourBackupNow,
  });
}
