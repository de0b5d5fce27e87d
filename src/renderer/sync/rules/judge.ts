// What becomes of a change that arrives. All that decides about it is asked here.

import type { Fields } from '../../../shared/ops-reducer/foreign';
import { withOwnLines } from '../../lists/note-words';
import { withLatestWords } from '../../lists/todo-words';
import { withLaterWords } from '../../sharing/calendar-words';
import { asFarAsNew } from '../../sharing/latest';
import { asAllowed } from '../../sharing/may-change';
import { afterDeletions } from './late-deletions';
import { isEarly, outlastsHiding } from './waiting-changes';

export interface Verdict {
  /**
   * `wait`: until what it is about is here, or shown again, and then it is judged anew. `old`: something later is known.
   * `refuse`: its sender may not make it as things are. None of it is kept then; who made it tells it again once he may.
   */
  what: 'take' | 'wait' | 'old' | 'refuse';
  /** As much of it as its sender may make; to take, as much as is later than what is known here. */
  op: Fields;
}

export function judge(received: Fields, myRole: string): Verdict {
  const op = asAllowed(received, myRole);
  if (!op) return { what: outlastsHiding(received) ? 'wait' : 'refuse', op: received };
  if (isEarly(op)) return { what: 'wait', op };
  const news = asFarAsNew(withOwnLines(withLatestWords(withLaterWords(afterDeletions(op)))));
  return news ? { what: 'take', op: news } : { what: 'old', op };
}
