// The questions that families ask most. The answers name what stands on the screen, word for word.

import { html, type Html } from '../../core/markup';
import { HOST, KH_WIN } from '../../core/state';

export interface FaqRow {
  cat: string;
  q: string;
  a: Html;
  /** More words by which a search finds it. */
  also?: string;
  /** In place of `a` for a family that runs this app beside its phones. */
  aPaired?: Html;
  /** Rows for other devices alone carry another word than `paired`. */
  mode?: string;
}

export const APP_FAQ: readonly FaqRow[] = [
  {
    cat: 'Getting started',
    q: 'What is Kinhaven?',
    a: html`A private home for your family’s photos, first words, health notes, dates, lists and letters. You
    catch moments on your phone, and this computer keeps the full archive. Everything is encrypted, so only
    your family can read it.`,
  },
  {
    cat: 'Getting started',
    q: 'Do I need an account or the internet?',
    a: html`Your family has one private account, for its backup and for sharing. It needs no password: your
    devices join it by a code. Your phone works without internet too and catches up later, and what is on this
    computer can always be read.`,
    also: 'log in out sign login logout',
  },
  {
    cat: 'Getting started',
    q: 'How do I get started?',
    a: html`Set your family up in the Kinhaven app on your phone. To add another phone, open
      <b>Settings</b> on this computer, press <b>Use mobile app</b> and scan the QR code. To connect another
      computer, choose <b>Settings → 🖥 Connect your computer</b> on the phone.`,
  },
  {
    cat: 'Getting started',
    q: 'What does the desktop app add?',
    a: html`A full copy of your archive on your own computer, as ordinary files. Your whole history in one
    place, photos brought home from other services, and backups to a drive. It doesn’t use up your co-parent’s
    place.`,
    mode: 'paired',
  },
  {
    cat: 'Getting started',
    q: 'Do I have to keep this computer switched on?',
    a: html`No. Open Kinhaven about once a week, so that it can collect new photos and emails. Don’t leave it
    for longer than a fortnight.`,
  },
  {
    cat: 'Getting started',
    q: 'How do I capture a moment?',
    a: html`Open <b>Timeline</b> and press <b>+ Capture a moment</b>. Add a photo and a few words, choose the
      child and press <b>Save to the archive</b>. On your phone you can film it, and say the caption instead
      of typing.`,
  },
  {
    cat: 'Your privacy & data',
    q: 'Where is my family’s data stored?',
    a: html`On your family’s own devices, and as a copy in your private cloud. That copy is encrypted from end
    to end. The key never leaves your devices, so we can’t read any of it.`,
  },
  {
    cat: 'Your privacy & data',
    q: 'Is my newsletter — and email sent to my family address — encrypted too?',
    a: html`No. Both are ordinary email. What is sent to your family’s address can be read on our relay until
    your devices have collected it, and is deleted within 30 days.`,
  },
  {
    cat: 'Your privacy & data',
    q: 'Is there any cloud AI reading my photos or emails?',
    a: html`No. Small tools on your own devices do the reading. The one exception is dictation on an iPhone:
    that is Apple’s, and Apple may turn your words into text on its own computers.`,
  },
  {
    cat: 'Your privacy & data',
    q: 'Nothing is filed or sent without me approving it?',
    a: html`Yes, that’s right. Kinhaven only suggests. Filing an email, adding a date to the calendar and
    sending a newsletter each wait until you press the button.`,
  },
  {
    cat: 'Your privacy & data',
    q: 'How do I back up my data?',
    a: html`Two copies make themselves: the encrypted one in your private cloud, and the archive on this
      computer. For a third, plug in an external drive, open <b>Settings</b> and press <b>Back up now ›</b>.
      Then click the drive under <b>Where should it go?</b> Every photo, video and list is copied to it. Keep
      it somewhere else than the computer.<br />To move to a new computer, install Kinhaven there, press
      <b>Restore from a backup…</b> on its first screen and choose the folder <b>Kinhaven Backup</b> on the
      drive. Then press <b>Enter a code</b> and paste the code that your phone shows, and leave Kinhaven
      closed on the old one.`,
    also: 'backup export save copy usb photos new laptop pc mac moving switch transfer migrate replace broken',
  },
  {
    cat: 'Your privacy & data',
    q: 'What happens to our archive if something happens to me?',
    a: html`It stays with your family. The photos on this computer are ordinary files that open without
    Kinhaven, a backup drive opens on any computer, and your co-parent has their own copy of everything you
    share. Tell somebody you trust where the drive is.`,
  },
  {
    cat: 'Sharing & co-parenting',
    q: 'What does the private lock do?',
    a: html`What you write or add with a 🔒 is never sent to your co-parent. Mail to your family’s address
    reaches you both, wherever you file it. Your own phone can still show private health records and folders
    that are yours alone. Private lists, notes, letters and dates stay on this computer. Of a letter, recipe
    folder or wishlist that was shared before, your co-parent keeps what was there.`,
  },
  {
    cat: 'Sharing & co-parenting',
    q: 'How do I share with a co-parent?',
    a: html`To invite your partner or the other parent, open <b>Settings</b>, find <b>👪 Co-parent</b> and
      press <b>Invite co-parent</b>. They get a link by email, and you give them the access code yourself.
      Once they have joined, leave Kinhaven open here: within about ten minutes they have what you share. If
      this computer only keeps the archive, invite them from your phone:
      <b>Settings → 👥 Co-parent</b>.<br />To share a folder with them, find <b>🔒 Folder sharing</b> in the
      settings, press <b>Who can see</b> beside the folder, choose <b>👪 Both parents</b> and press
      <b>Save</b>. What is private they never see.`,
    also: 'add join second husband wife spouse ex mum mom dad sharing folders photos access',
  },
  {
    cat: 'Sharing & co-parenting',
    q: 'What if my co-parent and I separate, or I lose access?',
    a: html`Each of you keeps the copy on your own devices, also after access was removed. Only the parent who
      set the family up can delete photos and videos that are older than a day, so nobody else can empty your
      archive.<br />That parent ends the other’s access in <b>Settings</b>: find <b>👪 Co-parent</b> and press
      <b>Remove access…</b>.<br />Is a phone or a computer lost or stolen? <b>Change access code…</b> stands
      there too, and shuts out every device but this one. What is already on the lost one stays readable
      there.`,
    also: 'separated divorce divorced ex husband wife partner stop phone laptop lose theft',
  },
  {
    cat: 'Sharing & co-parenting',
    q: 'Can a device — or one of us — belong to two families?',
    a: html`No. A device belongs to one family at a time. Before it joins another you are asked, so that it
      can’t happen by accident. And a family has one co-parent place.<br />What this computer leaves for
      another family stays on it, whole. To go home again open <b>Settings</b>, find
      <b>🏡 Also on this computer</b> and press the button that begins with <b>Return to</b>.`,
    also: 'return go back home own first join switch left leave other another',
  },
  {
    cat: 'Newsletters & family',
    q: 'How do I send a newsletter?',
    a: html`Open <b>Newsletter</b>, choose the month and press <b>Generate</b>. Change the captions as you
      like. Then press <b>📤 Publish</b>, tap who it goes to, and send it now or schedule it for later.
      <b>PDF</b> saves it as a file that you can print or share.`,
    also: 'grandparents grandma grandpa nan email',
  },
  {
    cat: 'Newsletters & family',
    q: 'Can the family who receive it change anything?',
    a: html`No, they can only read it. When they reply, their words and photos come to your <b>Inbox</b>, and
      you decide what to keep.`,
  },
  {
    cat: 'Health',
    q: 'Does Kinhaven give medical or dosing advice?',
    a: html`No, never. It writes down what you tell it and reads it back. Follow the packet, or ask your
    doctor or pharmacist.`,
  },
  {
    cat: 'Troubleshooting',
    q: 'I deleted a photo by mistake. Can I get it back?',
    a: html`Yes, from the phone of the parent who set the family up: look there for the deleted items. A
      deleted moment can be restored for 30 days.<br />This computer has no undo and no bin. But if you have a
      backup, plug in its drive, open the newest folder <b>Kinhaven Backup</b> on it, and in there
      <b>Photos by date</b>. Find the picture, then add it again: press <b>+ Capture a moment</b> in
      <b>Timeline</b>, then <b>Add photo</b>.`,
    also: 'undelete recover accident accidentally lost gone missing bring video recently trash photos pictures moments',
  },
  {
    cat: 'Troubleshooting',
    q: 'My phone looks out of date or out of sync.',
    a: html`Check that the phone is online, then close Kinhaven there and open it again. Leave Kinhaven open
    on this computer for a few minutes as well. If something is still missing, use the re-sync in the phone’s
    settings.`,
  },
  {
    cat: 'Troubleshooting',
    q: 'My phone screen is blank or stuck.',
    a: html`Close the app, check that the phone is online and open it again. If it stays blank, connect it
      anew: press <b>Use mobile app</b> here and scan the QR code. As a last resort, clear the app on the
      phone and scan the code again. Whatever the phone had not sent yet is lost then.`,
  },
  {
    cat: 'Troubleshooting',
    q: 'Someone emailed my family inbox and it never arrived.',
    a: html`They may not be on your list of trusted senders. Open <b>Inbox</b>: if somebody was turned away,
      it says so at the top, and <b>Have a look</b> lets them in. You can also add them under
      <b>Email settings</b>. Then ask them to send it again, to exactly the address that stands there.`,
  },
  {
    cat: 'Troubleshooting',
    q: 'My Inbox looks empty — where did it go?',
    a: html`The email address belongs to the family that this computer is in now. After joining another family
      it is a different one. Look it up in <b>Inbox</b> under <b>Email settings</b>, forward your mail there,
      and press <b>Check mail</b>. What you dealt with is under <b>Filed &amp; done</b>.`,
  },
  {
    cat: 'Troubleshooting',
    q: 'I’m not getting notification banners.',
    get a() {
      return html`Open <b>Settings</b> and look under <b>🔔 Notifications</b> that they are switched on and
        that <b>Quiet hours</b> don’t hold them back. Then check the computer’s own switch: ${systemSwitch()}
        <b>Send test notification</b> shows whether it works. Banners only come while Kinhaven is in the
        background.`;
    },
  },
  {
    cat: 'Support',
    q: 'How do I report a problem or contact the developers?',
    a: html`Open <b>Help, FAQ &amp; privacy</b> from <b>Settings</b> and press
      <b>✉️ Email the developers</b> at the end of the page. Only the app’s version and your kind of computer
      go with it, nothing of your family’s.`,
  },
];

function systemSwitch(): Html {
  if (KH_WIN)
    return html`<b>Settings → System → Notifications → Kinhaven</b> in Windows, with Do not disturb off.`;
  if (HOST === 'Mac') return html`<b>System Settings → Notifications → Kinhaven → Allow Notifications</b>.`;
  return html`<b>Notifications</b> in its settings, with Do not disturb off.`;
}
