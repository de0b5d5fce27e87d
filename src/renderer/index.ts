// The page's start: styles, the ground that every screen stands on, the features, and then the family's records.

import './core/fonts.css';
import './core/look.css';
import './core/frame.css';
import { listenForActions } from './core/actions';
import { captureErrors } from './core/basics';
import { boot } from './core/start/boot';
import { listenForDates } from './core/forms/date-field';
import { watchDay } from './core/start/day-watch';
import { listenForDialogs } from './core/forms/dialogs';
import { watchFocus } from './core/focus';
import { watchClosing } from './core/forms/closing';
import { watchSaves } from './core/records/saving';
import { startPage } from './core/state';
import { navigation } from './core/views';
import { features } from './features';
import { notices } from './notices';
import { today } from './today';

captureErrors();
startPage();
listenForActions();
listenForDialogs();
listenForDates();
watchFocus();
watchSaves();
watchClosing();
navigation();
for (const join of [notices, today, ...features]) join();
watchDay();
void boot();
