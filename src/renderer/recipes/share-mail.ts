// A recipe or a folder as an e-mail: the page itself, with its pictures attached.

import { toast, valueOf } from '../core/basics';
import { call } from '../core/hooks';
import { byHand } from '../sharing/door';
import { _recipeHtmlToCidDesk, squared } from './page/pictures';
import { _recipeFolderShareTextDesk, _recipeShareTextDesk } from './page/text';
import { _recipeShareHtmlNowDesk, _recipeShareTargetDesk, outgoing } from './share-target';

/** Whom the parent has ticked and typed in the share dialog. Nothing, when that can't be sent to; the parent has heard why. */
export function recipientsTyped(): string[] | null {
  const ticked = [...document.querySelectorAll<HTMLInputElement>('.rcdEmChk:checked')].map(
    ({ value }) => value,
  );
  const typed = valueOf('rcdEmExtra');
  if (typed && !/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(typed)) {
    toast("That email doesn't look right");
    return null;
  }
  const to = [...new Set([...ticked, ...(typed ? [typed] : [])])];
  if (to.length) return to;
  toast('Pick someone (or type an email) first');
  return null;
}

export async function sendRecipeMail(fromName: string, to: string[]): Promise<void> {
  const held = _recipeShareTargetDesk();
  if (!held) return;
  toast('📤 Sending…');
  try {
    const target = await outgoing(held);
    const { folder, items, name, undrawn } = target;
    if (!folder) items[0]!.photo = await squared(items[0]!);
    const {
      ok,
      error,
      sent,
      failed = 0,
    } = await kinhaven.relay.newsletterSend(
      byHand({
        subject: `🍳 ${name} — ${folder ? 'recipes ' : ''}from ${fromName}`,
        text: folder ? _recipeFolderShareTextDesk(folder, items) : _recipeShareTextDesk(items[0]!),
        fromName,
        to,
        ..._recipeHtmlToCidDesk(_recipeShareHtmlNowDesk(fromName, false, target)),
      }),
    );
    const reached = sent ?? to.length - failed;
    if (!ok || !reached) return toast(`Could not send${error ? ` — ${error}` : ''}`);
    // It comes from the family's own address, and who answers writes there.
    void call('letWritersIn', to);
    toast(`📧 Emailed to ${reached} ✓${failed ? ` — ${failed} didn’t go out` : ''}${undrawn}`);
  } catch (error) {
    console.error('Mailing a recipe failed:', error);
    toast("Could not send — check you're online");
  }
}
