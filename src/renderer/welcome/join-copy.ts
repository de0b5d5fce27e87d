// The texts of the two ways into a family. Which one it really is stands in the sealed invite.

import { html, type Html } from '../core/markup';
import { HOST } from '../core/state';

/** As this family's archive, or as the second parent's computer. */
export type Door = 'archive' | 'coparent';

export interface JoinCopy {
  kicker: string;
  title: Html;
  lead: Html;
  f1: string;
  f1hint: string;
  f2hint: string;
  next: readonly string[];
  submit: string;
  /** Said when the invite was of the other kind. */
  wrong: string;
}

export const JOIN_COPY: { readonly [door in Door]: JoinCopy } = {
  archive: {
    kicker: 'Your own computer',
    title: html`Connect this computer to <em>your Kinhaven</em>`,
    lead: html`On your phone, open <strong>Settings → 🖥 Connect your computer</strong>. It gives you an invite
      and a one-time code — enter both here.`,
    f1: '1 · Invite',
    f1hint:
      'From the “Connect your computer” screen on your phone — it identifies which family this computer is joining (it holds no password on its own).',
    f2hint: 'The 10-character code shown under the invite on your phone. It unlocks the invite.',
    next: [
      'This computer starts bringing your originals home — every photo and video, as ordinary files on your own hard drive',
      'Your phone stays in charge. This computer keeps the archive; it does not change who can see what',
      'It does not use your family’s co-parent place — you can still invite a co-parent whenever you want',
    ],
    submit: 'Connect this computer',
    wrong:
      'That is a co-parent invite, not a “Connect your computer” one. Joining with it makes this computer the second parent’s machine rather than your archive.',
  },
  coparent: {
    kicker: 'Co-parent setup',
    title: html`Join an <em>existing family</em>`,
    lead: html`Your co-parent set up Kinhaven and sent you an invite. You’ll need <strong>two things</strong>:
      the link from their email, and a one-time access code they give you separately (by text or in person).`,
    f1: '1 · Invite link',
    f1hint: 'From the email — it identifies which family you’re joining (it holds no password on its own).',
    f2hint:
      'The 10-character code your co-parent reads or texts to you. It unlocks the invite — keep it between you two.',
    next: [
      'You join the family account — what you add reaches your co-parent, and what they add reaches you',
      'You’ll see only the folders they chose to share with you',
      'Everything is scrambled before it leaves your machine — nothing readable sits in the cloud',
    ],
    submit: 'Join family',
    get wrong() {
      return `That is a “Connect your computer” invite — the kind a family uses to attach their own ${HOST}. Joining with it makes this computer that family’s archive, not a co-parent’s.`;
    },
  },
};
