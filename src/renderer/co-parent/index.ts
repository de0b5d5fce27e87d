// How the second parent comes into the family, from this side.

import { actions } from '../core/actions';
import { provide } from '../core/hooks';
import { cpToggleShare } from './folder-review';
import {
  closeCoParentInvite,
  cpCopyCode,
  cpCopyJoinLink,
  openCoParentInvite,
  sendCoParentInvite,
} from './invite';
import { _renderPmCoParent } from './people-block';
import { _cpSeatDesk, _refreshCpSeat, isSeatTaken } from './seat';

export function coParent(): void {
  provide({ isSeatTaken, _refreshCpSeat, _cpSeatDesk: () => _cpSeatDesk, _renderPmCoParent });
  actions({
    openCoParentInvite,
    closeCoParentInvite,
    sendCoParentInvite,
    cpToggleShare: ({ dataset }) => cpToggleShare(dataset['id'] ?? ''),
    cpCopyCode,
    cpCopyJoinLink,
  });
}
