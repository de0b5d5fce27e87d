// How a parent brings their memories over, before there is any run: three steps.

import { html, type Html } from '../core/markup';
import { HOST } from '../core/state';
import { _snapFrame, signedLine } from './layout';
import { SNAP_AWAKE } from './words';

/** `isOpening`: the window of the service is on its way. */
export function _snapIntroHtml(isOpening = false): Html {
  const { accountHost } = kinhavenSettings.snapchat;
  return html`<h3 class="end" data-key="title">👻 Bring in Snapchat</h3>
    ${_snapFrame(
      [html`<p>Your Memories go straight to your family’s cloud.</p>`],
      html`<ol class="steps">
          <li>
            <b>Ask Snapchat for your Memories.</b>
            <p>
              Go to <b>${accountHost}</b> → <b>My Data</b>, turn on only <b>“Export your Memories”</b>, and
              submit.
            </p>
          </li>
          <li>
            <b>When Snapchat emails you, come back here.</b>
            <p>
              Press <b>My export is ready</b>. <b>Don’t click Download in the email.</b> (The email can take a
              few days.)
            </p>
          </li>
          <li>
            <b>Sign in to Snapchat — that’s it.</b>
            <p>
              Kinhaven fetches each file in turn and sends it to your family’s cloud, using at most 1.5 GB on
              this ${HOST}.
            </p>
          </li>
        </ol>
        ${signedLine(`🔌 ${SNAP_AWAKE()} while it works.`)}`,
      [
        { words: 'My export is ready', does: 'snapOpenWindow', rank: 'first', isOff: isOpening },
        { words: 'Not now', does: 'snapCloseIntro' },
      ],
    )}
    <p class="small quiet">
      Already downloaded them? <button class="link" data-do="snapUseFiles">Pick the folder</button> — we only
      read it. ·
      <button class="link" data-do="snapKeepOnMac">Keep them on this ${HOST} instead</button>
    </p>`;
}
