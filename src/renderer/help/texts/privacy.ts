// How the family's privacy is kept, as the help tells it. It says the same as the last section of `app-help`.

import { html, type Html } from '../../core/markup';

export const PRIVACY_PROSE: readonly Html[] = [
  html`<b>Your family’s life is nobody else’s business.</b> That is why Kinhaven exists.`,
  html`<b>Locked before it leaves.</b> Everything is encrypted on your own device first. The copy in your
    family’s private cloud is unreadable to us.`,
  html`<b>No AI in the cloud.</b> Small tools on this computer find the dates in your emails. The one
    exception is dictation on an iPhone, which is Apple’s.`,
  html`<b>Syncing is sealed from end to end.</b> Our relay passes things on between your devices and never
    reads them.`,
  html`<b>Three things work differently.</b> A newsletter travels as ordinary email. Email sent to your
    family’s address can be read on the relay until it is collected, and is deleted after 30 days at the
    latest. And what you choose to share or publish, such as a recipe page, is open to whoever has its link.`,
  html`<b>Nothing leaves without your yes.</b> You approve what is filed, added to the calendar and sent.`,
  html`<b>Private means private.</b> What you write or add with a 🔒 never reaches your co-parent. What they
    were shown before stays with them.`,
  html`<b>It is yours.</b> Back it up, export it, take it with you. The copies on your devices keep working
    whatever happens to us.`,
];
