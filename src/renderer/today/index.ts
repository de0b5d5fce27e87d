// What the front page brings to the app.

import { actions, withId } from '../core/actions';
import { call, provide } from '../core/hooks';
import { refresh, view } from '../core/views';
import { onboardHide, onboardSkip } from './checklist';
import { forgetDetection } from './onboard';
import './today.css';
import { renderToday } from './view';

type MailDeed = 'openEmailModal' | 'safeDeleteEmail' | 'quickFile';

export function today(): void {
  view('today', renderToday);
  provide({ onboardLookAgain });
  actions({
    onboardHide,
    onboardSkip: withId(onboardSkip),
    todayMail: async ({ dataset: { deed, id = '' } }) => {
      await call(deed as MailDeed, id);
      refresh('today');
    },
  });
}

function onboardLookAgain(): void {
  forgetDetection();
  refresh('today');
}
