// What the family has published from any of its devices, and how it is taken down.

import type { SharedPage } from '../../shared/bridge/relay-rail';
import { $, toast } from '../core/basics';
import { writeDate } from '../core/dates';
import { ask, openDialog, titled } from '../core/forms/dialogs';
import { html, render, type Html } from '../core/markup';
import { _sendBlockedByLockout } from '../notices/blocked-send';

/** The relay's last answer; null when there was none. That never reads as "nothing published". */
let _shLinksDataDesk: { shares: SharedPage[]; truncated: boolean } | null = null;

export async function openSharedLinksDesk(): Promise<void> {
  const { card, close } = openDialog(
    html`${titled("🔗 Links you've published")}
      <div id="shLinks" role="status">
        <p class="row quiet"><span class="spinner"></span>Loading…</p>
      </div>`,
    { width: 540, level: 220 },
  );
  const answer = await kinhaven.relay.shares().catch(() => null);
  if (!card.isConnected) return;
  if (answer?.authLost) {
    close();
    return _sendBlockedByLockout(answer);
  }
  const { ok, shares, truncated = false } = answer ?? { ok: false };
  _shLinksDataDesk = ok !== false && Array.isArray(shares) ? { shares, truncated } : null;
  _shLinksDrawDesk();
}

export function _shLinksDrawDesk(): void {
  render($('shLinks'), linksOf(_shLinksDataDesk));
}

export async function _unshareLinkDesk(id: string): Promise<void> {
  const page = _shLinksDataDesk?.shares.find((each) => each.id === id);
  if (!page) return;
  const name = page.title ? `“${page.title}”` : 'this page';
  const what =
    'The link stops working straight away. Anyone you gave it to will see nothing. Your recipe itself is untouched.';
  if (!(await ask(`Take down ${name}?\n\n${what}`, 'Take down'))) return;
  const answer = await kinhaven.relay.shareRevoke(id).catch(() => null);
  if (answer?.ok !== true) return toast("Couldn't take that link down — check you're online and try again.");
  if (_shLinksDataDesk) _shLinksDataDesk.shares = _shLinksDataDesk.shares.filter((each) => each.id !== id);
  toast('Link taken down ✓');
  _shLinksDrawDesk();
}

function linksOf(published: typeof _shLinksDataDesk): Html {
  if (!published)
    return html`<p><b>We couldn't reach your links</b></p>
      <p class="quiet">
        Check you're online and try again. Nothing has changed — any link you've published is still live.
      </p>`;
  if (!published.shares.length)
    return html`<p><b>Nothing is published ✓</b></p>
      <p class="quiet">
        You haven't shared anything as a link. Sharing a recipe as a link is the only thing that publishes a
        page — sending a photo or a film with 📤 Share doesn't.
      </p>`;
  return html`<p class="quiet">
      Anyone holding one of these links can open that page without signing in. Take one down and the page —
      and its photo — go straightaway.
    </p>
    <ul class="published">
      ${published.shares.map(row)}
    </ul>
    ${
      published.truncated &&
      html`<p class="warn">
        ⚠️ There may be more than these — we couldn't check all of them just now. Open this again in a moment.
      </p>`
    }`;
}

function row({ id, title, createdAt, url }: SharedPage): Html {
  const date = createdAt
    ? writeDate(Number(createdAt), { day: 'numeric', month: 'short', year: 'numeric' })
    : '';
  return html`<li>
    <b>${title || 'Untitled page'}</b>
    ${
      url &&
      html`<button
        class="sign"
        data-do="copyShareLink"
        data-url="${url}"
        title="Copy link"
        aria-label="Copy link"
      >
        📋
      </button>`
    }
    <button class="button small" data-do="_unshareLinkDesk" data-id="${id}">🚫 Take it down</button>
    <small>${[date, url].filter(Boolean).join(' · ')}</small>
  </li>`;
}
