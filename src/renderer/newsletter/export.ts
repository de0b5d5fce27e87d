import { $, toast } from '../core/basics';
import { whileBusy } from './busy';
import { _nlMeta, draftIssue, nlSyncHtml } from './draft';
import { noteMail } from './got-it';
import { leftOutWords, madeToGo, NONE_LEFT } from './may-go';
import { saveNLDraft } from './saved-drafts';
import { readyToKeep } from './sent';

/** Saves the draft as a file for paper, or for a relative without e-mail. That counts as sent. */
export async function exportNewsletter(format: 'pdf'): Promise<void> {
  const issue = draftIssue();
  const meta = _nlMeta;
  if (!issue || !meta) return toast('Generate the newsletter first');
  const { month = '', year } = issue;
  let going = issue;
  const { made: page, leftOut } = await madeToGo(issue, async (each) => {
    going = each;
    return { html: nlSyncHtml(), format, defaultName: `kinhaven-${month.toLowerCase()}-${year}` };
  });
  if (leftOut && leftOut === issue.items.length) return toast(NONE_LEFT);
  const answer = await whileBusy($('nlPdf'), 'PDF', () =>
    kinhaven.newsletter.export(page).catch((error: Error) => ({ ok: false as const, error: error.message })),
  );
  if (!answer.ok) {
    if (!('canceled' in answer)) toast(`Export failed: ${answer.error || 'unknown'}`);
    return;
  }
  // Its moments are used up now, and the relatives with e-mail may get theirs another day.
  await saveNLDraft(true);
  noteMail(meta, [], Date.now());
  await (
    await readyToKeep(going, meta)
  )();
  toast(`Saved ✓ — ${format.toUpperCase()} ready to share${leftOutWords(leftOut)}`);
  await kinhaven.openPath(answer.filePath).catch(() => undefined);
}
