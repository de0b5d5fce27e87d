// Which of the family's news this computer tells by a banner. It writes them itself, so the settings are its own.

import type { NotifySettings } from '../../../shared/document';
import { _otherParentName, toast } from '../../core/basics';
import { html, type Html } from '../../core/markup';
import { _notifyCfg } from '../../core/state';
import { refresh } from '../../core/views';
import { keepChange } from '../../sharing/change';
import { entry, line, type Card, twoLines } from '../card';
import { sayDone } from '../message';

const TEST = 'Send test notification';
const SENT_MS = 2000;
const TIMES = { quietStart: '21:00', quietEnd: '07:00' };

type Key = keyof NotifySettings;

const kinds: readonly [key: Key, label: string, hint: string][] = [
  ['moments', '👪 New moments', 'Photos, videos and notes added by your co-parent'],
  ['calendar', '📅 Calendar changes', 'Events added or edited on the shared calendar'],
  ['todos', '✅ To-dos & lists', 'A to-do ticked off, shopping and list changes'],
  [
    'ownUploads',
    '📱 Uploads from your phone',
    'Confirmation when moments captured on your phone land in the archive',
  ],
];

export const notifications: Card = {
  draw() {
    const settings = _notifyCfg();
    return entry(
      '🔔',
      'Notifications',
      html`<div>
          ${row(
            'master',
            'Family activity notifications',
            'A banner when your co-parent adds moments, changes the calendar or ticks a to-do — only while Kinhaven is in the background.',
            settings,
          )}
          <fieldset class="rows" ${!settings.master && 'disabled'}>
            ${kinds.map(([key, label, hint]) => row(key, label, hint, settings))}
            ${row(
              'quiet',
              '🌙 Quiet hours',
              "No banners between these times — everything still syncs, you just aren't pinged.",
              settings,
              html`<div class="times">
                ${time('quietStart', 'Quiet hours begin', settings)} to
                ${time('quietEnd', 'Quiet hours end', settings)}
              </div>`,
            )}
          </fieldset>
          ${line(
            html`<small>
              🔒 Written on this computer, after decryption. Our server only ever holds encrypted data — it
              can't read "who did what", so it could never send these. That's why they arrive with the sync,
              not before it.
            </small>`,
            html`<button class="button small" id="notifyTestBtn" data-do="notifyTest" data-live>
              ${TEST}
            </button>`,
            'test',
          )}
        </div>
        <p class="boxed quiet small">
          <span>💡 <b>Test didn't appear?</b> ${systemHint()}</span>
        </p>`,
    );
  },
  actions: {
    notifyCfgSet(element) {
      const control = element as HTMLInputElement;
      return notifyCfgSet(
        control.dataset['id'] as Key,
        control.type === 'checkbox' ? control.checked : control.value,
      );
    },
    // A time that was cleared counts as the usual one.
    notifyShowTime(element) {
      const field = element as HTMLInputElement;
      field.value ||= TIMES[field.dataset['id'] as keyof typeof TIMES];
    },
    notifyTest: (button) => notifyTest(button as HTMLButtonElement),
  },
};

function row(key: Key, label: string, hint: string, settings: NotifySettings, more?: Html): Html {
  return line(
    html`${twoLines(label, hint)}${more}`,
    html`<input
      type="checkbox"
      class="switch"
      role="switch"
      aria-label="${label}"
      data-on-change="notifyCfgSet"
      data-id="${key}"
      ${settings[key] && 'checked'}
    />`,
    key,
  );
}

function time(key: keyof typeof TIMES, label: string, settings: NotifySettings): Html {
  return html`<input
    type="time"
    class="field"
    aria-label="${label}"
    data-on-change="notifyCfgSet"
    data-on-focusout="notifyShowTime"
    data-id="${key}"
    value="${settings[key] || TIMES[key]}"
    ${!settings.quiet && 'disabled'}
  />`;
}

function systemHint(): Html {
  const both = html`Banners also only show while Kinhaven is in the background — inside the app the same
  update appears as a 🔔 message at the bottom.`;
  if (kinhaven.platform === 'win32')
    return html`Windows has its own switch: <b>Settings → System → Notifications → Kinhaven</b>. Do not
      disturb hides banners too, so check it is off. ${both}`;
  if (kinhaven.platform === 'darwin')
    return html`Your Mac has its own switch:
      <b>System Settings → Notifications → Kinhaven → Allow Notifications</b>. macOS asks Allow / Don't Allow
      the first time any app sends one — until that's answered, macOS quietly hides every banner, even with
      everything above turned on. ${both}`;
  return html`Your computer has its own switch for notifications, in its settings. Do not disturb hides
  banners too, so check it is off. ${both}`;
}

export async function notifyCfgSet<K extends Key>(key: K, value: NotifySettings[K]): Promise<void> {
  _notifyCfg()[key] = value;
  const dims = key === 'master' || key === 'quiet';
  await keepChange('config', { draw: () => dims && refresh('settings'), say: '' });
}

/** Shows a banner at once, whatever the settings say. */
export async function notifyTest(button: HTMLButtonElement): Promise<void> {
  button.disabled = true;
  const answer = await kinhaven
    .notify({
      title: `${_otherParentName()} added 3 new moments`,
      body: 'A test banner — real ones arrive as your family adds things.',
    })
    .catch(() => null);
  if (answer?.ok) return sayDone(button, 'Sent ✓', TEST, SENT_MS);
  button.disabled = false;
  toast('No banner was shown — this computer doesn’t take notifications from Kinhaven');
}
