import { $, toast } from '../core/basics';
import { whileBusy } from './busy';
import { _nlMeta, draftIssue, nlSyncHtml } from './draft';
import { noteMail } from './got-it';
import { saveNLDraft } from './saved-drafts';
import { readyToKeep } from './sent';

/** Saves the draft as a file for paper, or for a relative without e-mail. That counts as sent. */
export async function exportNewsletter(format: 'pdf'): Promise<void> {
  const issue = draftIssue();
  const meta = _nlMeta;
  if (!issue || !meta) return toast('Generate the newsletter first');
  const { month = '', year } = issue;
  const page = { html: nlSyncHtml(), format, defaultName: `kinhaven-${month.toLowerCase()}-${year}` };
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
    await readyToKeep(issue)
  )();
  toast(`Saved ✓ — ${format.toUpperCase()} ready to share`);
  await kinhaven.openPath(answer.filePath).catch(() => undefined);
}
