// The e-mail that brings the link. The access code never travels in it.

import type { EmailPayload } from '../../shared/bridge/relay-rail';
import { html, type Html } from '../core/markup';

/** Who invites, when nobody has given a name yet. */
export const NAMELESS = 'Your co-parent';

/** What both forms of the mail tell, in the same words. */
const WHAT_IT_IS =
  'Kinhaven is a private app for a family’s photos, calendar and records. Everything is encrypted, and each parent keeps a full copy on their own computer';
const KEEPS_ALL = 'Everything already on your computer stays.';

export function inviteMail(
  admin: string,
  family: string,
  joinUrl: string,
): Pick<EmailPayload, 'fromName' | 'subject' | 'text' | 'html'> {
  return {
    fromName: `${admin} via Kinhaven`,
    subject: `${admin} would like to share ${family}'s family archive with you`,
    text: [
      `${admin} would like to share ${family}'s family archive with you on Kinhaven.`,
      `${WHAT_IT_IS}.`,
      `Open your invitation:\n${joinUrl}`,
      `WHY THIS ARRIVES IN TWO PIECES\n${twoPieces(admin)}`,
      `ALREADY HAVE KINHAVEN ON YOUR COMPUTER?\nDon’t download it again. Open the app, go to Settings > Co-parent > "Enter new invite", paste the link above and enter the access code. ${KEEPS_ALL}`,
      `This invitation works once and lapses after 24 hours; ${nameOf(admin)} can send another in seconds.`,
      notExpected(admin),
    ].join('\n\n'),
    html: _cpInviteEmailHtml(admin, family, joinUrl),
  };
}

/** Within a sentence. */
function nameOf(admin: string): string {
  return admin === NAMELESS ? 'your co-parent' : admin;
}

function twoPieces(admin: string): string {
  return `This link alone lets nobody in. The one-time access code comes from ${nameOf(admin)} directly, by text or in person. The two never travel in the same message, so a stray email is worthless to whoever finds it.`;
}

function notExpected(admin: string): string {
  return `If you weren’t expecting this, you can ignore it. Nothing happens until someone uses the invitation, and it can’t be used without the code that ${nameOf(admin)} holds.`;
}

const GROUND = '#0a0b0c';
const RAISED = '#141518';
const GOLD = '#d8b97a';
const SANS = "font-family:'Helvetica Neue',Helvetica,Arial,sans-serif";
const SERIF = 'font-family:Georgia,serif';
const TEXT = `${SANS};font-size:15px;line-height:24px;color:#cfc6b4`;
const SMALL = `${SANS};font-size:12px;line-height:19px;color:#a8a297`;

/**
 * Mail programs know tables and inline styles and little else. There is no picture in it: most of them hold pictures back,
 * and a gap would stand where the family's first sight of the app should be.
 */
export function _cpInviteEmailHtml(admin: string, family: string, joinUrl: string): string {
  const page = html`<!doctype html>
    <html lang="en">
      <head>
        <meta charset="utf-8" />
        <meta name="viewport" content="width=device-width" />
        <meta name="color-scheme" content="dark" />
        <title>Kinhaven</title>
      </head>
      <body style="margin:0;padding:0;background-color:${GROUND}">
        <div style="display:none;max-height:0;overflow:hidden;color:${GROUND}">
          ${admin} has invited you to share a private family archive. The access code comes from
          ${nameOf(admin)} separately — this link alone lets nobody in.
        </div>
        ${table(
          GROUND,
          'width:100%',
          html`<td align="center" style="padding:32px 16px">
            ${table(
              GROUND,
              'width:100%;max-width:600px',
              html`<td align="left">
                <p style="margin:0 0 28px;${SERIF};font-size:22px;line-height:28px;color:${GOLD}">Kinhaven</p>
                <h1
                  style="margin:0 0 18px;${SERIF};font-size:29px;line-height:37px;font-weight:normal;color:#f3efe7"
                >
                  ${admin} would like to share <span style="color:${GOLD}">${family}</span>'s family archive
                  with you
                </h1>
                ${paragraph(
                  html`${WHAT_IT_IS}. So this is an invitation to hold a copy of your own, not to sign up to
                  someone else’s account.`,
                )}
                ${table(
                  GOLD,
                  'margin:26px 0 10px;border-radius:8px',
                  html`<td align="center" style="border-radius:8px">
                    <a
                      href="${joinUrl}"
                      style="display:inline-block;padding:14px 28px;${SANS};font-size:16px;line-height:20px;font-weight:bold;color:#191307;text-decoration:none"
                      >Open your invitation</a
                    >
                  </td>`,
                )}
                <p style="margin:0 0 28px;${SMALL}">
                  Takes you to a page that explains the steps. Nothing installs by itself.
                </p>
                ${table(
                  RAISED,
                  'width:100%;border:1px solid #3a3325;border-radius:12px',
                  html`<td style="padding:20px 22px">
                    ${heading('Why this arrives in two pieces', '0 0 8px')}
                    <p style="margin:0;${TEXT}">${twoPieces(admin)}</p>
                  </td>`,
                )}
                ${heading('What you get')}
                ${gain(
                  'Your own full copy',
                  'of the shared archive on your own computer: shared folders, calendar, lists and notes. You add to it, and it syncs both ways.',
                )}
                ${gain('Your phone joins too,', 'once your computer is set up.')}
                ${gain(
                  'And if things change:',
                  `${admin} decides what is shared, and can end the arrangement. That only stops future syncing. Everything already on your computer, what you added included, stays yours.`,
                )}
                ${heading('Already have Kinhaven on your computer?')}
                ${paragraph(
                  html`Don’t download it again. Open the app, go to
                    <b>Settings → Co-parent → “Enter new invite”</b>, paste this invitation’s link and enter
                    the access code. ${KEEPS_ALL}`,
                )}
                <p style="margin:32px 0 10px;padding-top:18px;border-top:1px solid #3a3325;${SMALL}">
                  This invitation works once and lapses after 24 hours; ${nameOf(admin)} can send another in a
                  few seconds.
                </p>
                <p style="margin:0 0 10px;${SMALL}">
                  If the button does not work, paste this into your browser:<br /><span
                    style="color:${GOLD};word-break:break-all"
                    >${joinUrl}</span
                  >
                </p>
                <p style="margin:0;${SMALL}">${notExpected(admin)}</p>
              </td>`,
            )}
          </td>`,
        )}
      </body>
    </html>`;
  return page.markup;
}

function table(colour: string, style: string, cell: Html): Html {
  return html`<table
    role="presentation"
    cellpadding="0"
    cellspacing="0"
    border="0"
    bgcolor="${colour}"
    style="background-color:${colour};${style}"
  >
    <tr>
      ${cell}
    </tr>
  </table>`;
}

function heading(words: string, margin = '30px 0 8px'): Html {
  return html`<h2
    style="margin:${margin};${SERIF};font-size:19px;line-height:26px;font-weight:normal;color:#f3efe7"
  >
    ${words}
  </h2>`;
}

function paragraph(content: Html): Html {
  return html`<p style="margin:0 0 12px;${TEXT}">${content}</p>`;
}

function gain(what: string, more: string): Html {
  return paragraph(
    html`<span style="color:${GOLD}">✓</span>&nbsp; <b style="color:#f3efe7">${what}</b> ${more}`,
  );
}
