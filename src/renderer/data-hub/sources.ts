// Where photos can be fetched from, and how a copy is had from each service: written for somebody who has never asked a
// service for their data. Bold are the words to look for on its pages.

import { html, type Html } from '../core/markup';
import { HOST, KH_WIN } from '../core/state';

export interface Question {
  q: string;
  a: Html;
}

export interface SourceGuide {
  /** The same as the host's guess of where a download comes from. */
  id: string;
  name: string;
  icon: string;
  ready: true;
  blurb: string;
  /** Everything from there lands in a folder of this name. */
  folderName: string;
  steps: readonly Html[];
  faq?: readonly Question[];
}

export interface ComingSource {
  id: string;
  name: string;
  icon: string;
  ready: false;
}

/** The source that is no service, and hands out nothing. */
export const ANYWHERE = 'folder';

const ONE_FILE = html`Save the download: it lands in <b>Downloads</b>. Leave it there.`;

const severalFiles = (folder: string): Html =>
  html`Save every part into one folder called <b>${folder}</b> in <b>Downloads</b>, and leave it there.`;

/** The last two steps of every service: most of what goes wrong was downloaded to a phone. */
const backHere = (service: string, save = ONE_FILE): Html[] => [
  html`⭐ <b>Do this bit on your computer.</b> Open ${service}’s email here, not only on your phone, and click
    its link. ${save}`,
  html`<b>Come back here</b> and let Kinhaven take over.`,
];

const JSON_FORMAT: Question = {
  q: 'It’s asking for JSON or HTML format.',
  a: html`Choose <b>JSON</b>. That’s the one Kinhaven reads to keep your photos’ original dates.`,
};

/** In the order in which they show. What names this computer is asked for when it is drawn. */
export const IMPORT_SOURCES: readonly (SourceGuide | ComingSource)[] = [
  {
    id: 'snapchat',
    name: 'Snapchat',
    icon: '👻',
    ready: true,
    blurb: 'Your Memories — photos & videos with their original dates.',
    folderName: 'Snapchat History',
    steps: [
      html`Open Snapchat, tap your <b>profile picture</b>, then the <b>⚙️ gear</b> for its settings.`,
      html`Scroll to <b>Privacy Controls</b> and tap <b>My Data</b>.`,
      html`Make sure <b>Export your Memories, Chat Media & …</b> is ticked, with the <b>whole date range</b>.
        Leave <b>Export JSON files</b> on: that file carries each memory’s exact date and time.`,
      html`Tap <b>Submit Request</b>.`,
      html`Wait for Snapchat’s email with a download link. It usually comes within a day.`,
      ...backHere('Snapchat'),
    ],
    faq: [
      {
        q: 'It’s asking me for a date range.',
        a: html`Pick the earliest date it offers, or <b>all</b>, so that you get every memory.`,
      },
    ],
  },
  {
    id: 'google',
    name: 'Google Photos',
    icon: '🌈',
    ready: true,
    blurb: 'Everything in Google Photos, via Google Takeout.',
    folderName: 'Google Photos',
    steps: [
      html`Open <b>takeout.google.com</b> and sign in with the account that holds your photos.`,
      html`Press <b>Deselect all</b>, then tick only <b>Google Photos</b>.`,
      html`Press <b>Next step</b>. Choose delivery by <b>emailed link</b>, file type <b>.zip</b> and size
        <b>50 GB</b>.`,
      html`Press <b>Create export</b>. The email comes in minutes, or in a day or more for a big library.`,
      ...backHere('Google', severalFiles('Takeout')),
    ],
    faq: [
      {
        q: 'It downloaded as several separate zip files.',
        a: html`That’s normal for a big library. Put all the parts into the same folder, and Kinhaven reads
        them together as one.`,
      },
    ],
  },
  {
    id: 'icloud',
    name: 'iCloud Photos',
    icon: '☁️',
    ready: true,
    blurb: 'Your Apple photo library — two easy ways.',
    folderName: 'iCloud Photos',
    get steps() {
      return [
        KH_WIN
          ? html`<b>The fastest way</b>, if you have iCloud for Windows: open <b>iCloud Photos</b> in File
              Explorer, select your photos, right-click and choose <b>Always keep on this device</b>. Once
              they are here, give Kinhaven that folder.`
          : html`<b>The fastest way</b>, on a Mac: select your photos in the <b>Photos</b> app and choose
              <b>File → Export → Export Unmodified Originals</b> into a folder. They keep their original
              dates, and you give Kinhaven that folder.`,
        html`<b>Or from any device:</b> sign in at <b>privacy.apple.com</b> and choose
          <b>Request a copy of your data</b>.`,
        html`Tick <b>iCloud Photos</b>, choose a <b>maximum file size</b> and complete the request.`,
        html`Wait for Apple’s email. Its links can take a few days.`,
        ...backHere('Apple', severalFiles('iCloud')),
      ];
    },
    get faq() {
      return [
        {
          q: 'Which way should I choose?',
          a: html`The first one when your photos are already on this computer through
          ${KH_WIN ? 'iCloud for Windows' : 'the Mac’s Photos app'}. Otherwise Apple’s data page.`,
        },
      ];
    },
  },
  {
    id: 'facebook',
    name: 'Facebook',
    icon: '📘',
    ready: true,
    blurb: 'Your posts, photos & videos.',
    folderName: 'Facebook',
    steps: [
      html`In Facebook, open <b>Settings & privacy → Settings → Accounts Center</b>, then
        <b>Your information and permissions</b>.`,
      html`Choose <b>Download your information → Download or transfer information</b> and pick your account.`,
      html`Choose <b>Some of your information</b> and tick <b>Posts</b> and <b>Photos and videos</b>.`,
      html`Set the format to <b>JSON</b>, the media quality to <b>High</b> and the date range to
        <b>All time</b>. Press <b>Create files</b>.`,
      html`Wait for Facebook’s email that your file is ready.`,
      ...backHere('Facebook'),
    ],
    faq: [JSON_FORMAT],
  },
  {
    id: 'instagram',
    name: 'Instagram',
    icon: '📸',
    ready: true,
    blurb: 'Your posts, photos & videos.',
    folderName: 'Instagram',
    steps: [
      html`In the Instagram app, open your profile, tap <b>☰</b> and then <b>Accounts Center</b>. Choose
        <b>Your information and permissions</b>.`,
      html`Choose <b>Download your information → Download or transfer information</b> and pick your account.`,
      html`Choose <b>Some of your information</b> and tick <b>Photos and videos</b> and <b>Posts</b>.`,
      html`Set the format to <b>JSON</b>, the media quality to <b>High</b> and the date range to
        <b>All time</b>. Press <b>Create files</b>.`,
      html`Instagram tells you in the app when your file is ready, and emails you a link.`,
      ...backHere('Instagram'),
    ],
    faq: [JSON_FORMAT],
  },
  {
    id: ANYWHERE,
    get name() {
      return `Photos, videos or a folder on this ${HOST}`;
    },
    icon: '📁',
    ready: true,
    blurb: 'One photo or video, or a whole folder — an old backup, a hard drive, a memory card.',
    folderName: 'Imported Photos',
    steps: [
      html`<b>Just one photo or video?</b> Press <b>Choose the file manually</b> and pick it.`,
      html`<b>A whole lot?</b> Gather them in one folder, press <b>Choose the file manually</b> and pick that
        folder. An external drive or a memory card is fine if it stays plugged in. Kinhaven reads each file’s
        date, so old photos keep the day on which they were taken.`,
    ],
  },
  { id: 'whatsapp', name: 'WhatsApp', icon: '💬', ready: false },
  { id: 'tiktok', name: 'TikTok', icon: '🎵', ready: false },
];

/** What everybody asks, whichever service it is. */
export const IMPORT_FAQ_COMMON: readonly Question[] = [
  {
    q: 'The email hasn’t arrived yet — did I do something wrong?',
    a: html`No. Services take from a few minutes to a couple of days to package your file. You can close
    Kinhaven meanwhile: the download will still be waiting for you.`,
  },
  {
    q: 'Do I need to open or unzip the file first?',
    a: html`No. Leave it exactly as it downloaded. Kinhaven opens it for you when you press
      <b>Let Kinhaven find it for me</b>.`,
  },
  {
    q: 'I downloaded it but Kinhaven didn’t find it.',
    a: html`Wait until the download has finished, then press the button again. Or press
      <b>Choose the file manually</b> and look in the folder called <b>Downloads</b>.`,
  },
  {
    q: 'The file is really big — is that a problem? Is it safe?',
    a: html`Big is normal, and nothing is uploaded: the file is read straight off this computer. Kinhaven
      checks for room before it starts. While it works, a ZIP needs about twice its size free (it is unpacked
      first, then filed); without that room Kinhaven says so and copies nothing. The file may live on an
      external drive: press <b>Choose the file manually</b> and keep the drive plugged in until the import has
      finished.`,
  },
];

/** The guide of that id; none for a source that is still to come. */
export function guideOf(id: string): SourceGuide | undefined {
  return IMPORT_SOURCES.find((source): source is SourceGuide => source.ready && source.id === id);
}
