// A recipe or a folder as a public page: whoever has its link can open it, for a year or until it is taken down.

import { toast } from '../core/basics';
import { openDialog, titled } from '../core/forms/dialogs';
import { html } from '../core/markup';
import { _sendBlockedByLockout } from '../notices/blocked-send';
import { byHand } from '../sharing/door';
import { PHOTO_ADDRESS } from './page/link-head';
import { _recipeShareTargetDesk, outgoing, pageOfTarget, type ShareTarget } from './share-target';

export async function recipeShareLinkDesk(famName: string): Promise<void> {
  const target = _recipeShareTargetDesk();
  if (!target) return;
  toast('Creating your share link…');
  const going = await outgoing(target);
  const { ok, url, error, authLost } = await publish(going, famName).catch((failure: Error) => ({
    ok: false,
    url: undefined,
    authLost: undefined,
    error: failure.message || 'offline',
  }));
  if (authLost) return _sendBlockedByLockout({ ...(error && { error }) });
  if (!ok || !url) {
    const why = error ? ` — ${error}` : '';
    // A whole sentence says itself what to do.
    const next = error?.endsWith('.') ? '' : ". Check you're online and try again.";
    return toast(`Couldn't create the link${why}${next}`);
  }
  _recipeShareLinkSheetDesk(url, !!target.folder);
  if (going.undrawn) toast(`Link ready${going.undrawn}`);
}

/** A single recipe's photo lies beside its page: so the page stays light, and messengers can show the photo. */
async function publish(target: ShareTarget, famName: string) {
  const [, photoB64 = ''] = target.folder ? [] : String(target.items[0]?.photo ?? '').split('base64,');
  const html = pageOfTarget(
    target,
    target.folder ? { famName } : { famName, og: true, photoSrc: photoB64 && PHOTO_ADDRESS },
  );
  return kinhaven.relay.shareCreate(byHand({ html, title: target.name, photoB64 }));
}

export function _recipeShareLinkSheetDesk(url: string, isFolder: boolean): void {
  const [these, ones] = isFolder ? ['these recipes', 'these'] : ['this recipe', 'this one'];
  openDialog(
    html`${titled('🔗 Link ready')}
      <div id="rcdLinkUrl" class="field link-box">${url}</div>
      <div class="row">
        <button class="button gold" data-do="copyShareLink" data-url="${url}">📋 Copy link</button>
        <button class="button" data-do="openShareLink" data-url="${url}">🌐 Open it in your browser</button>
      </div>
      <p class="quiet small">
        Anyone with the link can see ${these} (and only ${ones}). It stays live for a year, and you can take
        it down whenever you like — Recipes › 🔗 Links you've published.
      </p>`,
    { width: 460, level: 220 },
  );
}
