// "Bring your calendar over". There is no import here: the phone takes calendars, where a parent reviews every event.

import { inboxAddress } from '../core/family/family-account';
import { html, type Html } from '../core/markup';
import { hubCard } from './hub-card';

export function calendarCard(): Html {
  const address = inboxAddress();
  return hubCard(
    '📅',
    'Bring your calendar over',
    html`<p>
      Your family calendar is an <b>in-app</b> feature — the import happens on your <b>phone</b>, where you
      review every event before it’s added. Get a calendar file (a <b>.ics</b> — every calendar app can make
      one), and email it to your family’s inbox: it appears in the app as
      <b>“calendar file — tap to review”</b>.
    </p>`,
    html`<div>
      <p class="hint">
        ${
          address
            ? html`Email the calendar file to your family’s own address: <b class="address">${address}</b>`
            : 'Email the calendar file to your family’s Kinhaven inbox address (it’s in ⚙️ Settings once your family is set up)'
        }
      </p>
      <dl class="how">
        ${HOW.map(
          ([name, how]) =>
            html`<div>
              <dt>${siteOf(name)}</dt>
              <dd>${how}</dd>
            </div>`,
        )}
      </dl>
      <p class="quiet small">
        Any other app: look for Export, iCal or a “Subscribe” link. It gives the same .ics file. Invitations
        by email (“invitation.ics”) work too, one event at a time. On your phone, open the email in the inbox,
        tap the calendar file and choose <b>Review & add</b>. Whatever can’t be read is named; repeats, times
        and time zones come across exactly.
      </p>
    </div>`,
  );
}

const HOW: readonly [name: string, how: Html][] = [
  [
    'Cozi',
    html`On Cozi’s web site: Settings → Calendar → Export. Cozi emails you the .ics: forward that email, with
    its attachment, to the address above. Some plans hand out a web link instead: open it in a browser and it
    downloads the .ics. A PDF or a screenshot also works in a pinch, since your inbox reads dates from those
    too, but only the .ics keeps repeats, times and later changes exact.`,
  ],
  [
    'Google Calendar',
    html`On Google Calendar’s web site: Settings → Import & export → Export gives a ZIP. Unzip it first: it
    holds one .ics for each calendar, and one email may carry several.`,
  ],
  [
    'Apple Calendar',
    html`On a Mac, choose a calendar in the sidebar, then File → Export → Export… Do each calendar on its own:
    exporting all of them makes a folder. Email the .ics files, not the folder.`,
  ],
  [
    'Outlook',
    html`On Outlook’s web site: Calendar → Settings → Calendar → Shared calendars. Publish your calendar and
    download the ICS. Outlook on Windows saves a .ics with File → Save Calendar. Its time zones are read
    correctly, the Windows names among them too.`,
  ],
  [
    'Yahoo Calendar',
    html`On Yahoo’s web site, hover over the calendar in the list at the left → Edit → Export. It downloads a
    .ics.`,
  ],
  [
    'Proton Calendar',
    html`On Proton’s web site: Settings → Import/export → Export calendar. It downloads a .ics.`,
  ],
  [
    'TeamSnap',
    html`Your team’s Schedule → Export / Subscribe. Email a download as it is. If you get a calendar link,
    open it in a browser and email the file that it downloads.`,
  ],
  [
    'FamilyWall',
    html`In FamilyWall on the web: Calendar → settings/share → Export (ICS). If your plan only offers a link,
    open it in a browser and email the file that it downloads.`,
  ],
  [
    'School portals',
    html`Compass, SEQTA, SchoolStream and most school apps publish a calendar link (“Subscribe”, “iCal” or
    “Calendar feed”). Open it in a browser and it downloads a .ics. If the link begins with “webcal://”,
    change that to “https://” in the address bar first.`,
  ],
];

function siteOf(name: string): Html {
  const { calendars } = kinhavenSettings.guides;
  const site = Object.hasOwn(calendars, name) && calendars[name];
  return site ? html`<a href="${site}" target="_blank" rel="noopener">${name} ↗</a>` : html`${name}`;
}
