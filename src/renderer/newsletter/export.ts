import { $, toast } from '../core/basics';
import { fewAtOnce } from '../core/few-at-once';
import { drawnAnew, undrawnWords } from '../photo-editor/outgoing';
import { whileBusy } from './busy';
import { _nlMeta, draftIssue, keepingPhotos } from './draft';
import { photosOf, type Issue } from './issue';
import { itemsThatMayGo, leftOutWords, madeToGo, NONE_LEFT } from './may-go';
import { columnOf, renderNewsletterHTML } from './page';
import { saveNLDraft } from './saved-drafts';
import { readyToKeep } from './sent';

/** Dots an inch, as good printers set them. */
const PRINTED = 300;
/** Of the page's own pixels. */
const PER_INCH = 96;
/** In inches: what is higher is drawn narrower, to stay on one sheet. */
const HIGHEST = 8;

/** Saves the draft as a file for paper, or for a relative without e-mail. That counts as sent. */
export async function exportNewsletter(format: 'pdf'): Promise<void> {
  const issue = draftIssue();
  const meta = _nlMeta;
  if (!issue || !meta) return toast('Generate the newsletter first');
  if (issue.items.length && !itemsThatMayGo(issue.items).length) return toast(NONE_LEFT);
  const write = async (): Promise<void> => {
    const { month = '', year } = issue;
    const place = await kinhaven.newsletter
      .pickPlace(`kinhaven-${month.toLowerCase()}-${year}`, format)
      .catch(failed);
    if (!place.ok) return 'canceled' in place ? undefined : sayFailed(place.error);
    // Asked now: a parent may take their time over where to save it.
    const { filePath } = place;
    let [going, undrawn] = [issue, ''];
    const { made: page, leftOut } = await madeToGo(issue, async (each) => {
      going = each;
      const drawn = await printed(each);
      undrawn = undrawnWords(drawn.items.flatMap(photosOf));
      return { html: renderNewsletterHTML(drawn), format, filePath };
    });
    if (leftOut && leftOut === issue.items.length) return toast(NONE_LEFT);
    const answer = await kinhaven.newsletter.export(page).catch(failed);
    if (!answer.ok) return sayFailed(answer.error);
    // Its moments are used up now, and the relatives with e-mail may get theirs another day.
    await saveNLDraft(true);
    await (
      await readyToKeep(going, { child: meta.child, asPdf: true })
    )();
    toast(`Saved ✓ — ${format.toUpperCase()} ready to share${leftOutWords(leftOut)}${undrawn}`);
    await kinhaven.openPath(filePath).catch(() => undefined);
  };
  await keepingPhotos(issue, () => whileBusy($('nlPdf'), 'PDF', write)).catch((error: Error) =>
    sayFailed(error.message),
  );
}

/** With photos as large as they are printed: whole, forty of a phone would make a file that no mail takes. */
async function printed(issue: Issue): Promise<Issue> {
  const size = {
    max: HIGHEST * PRINTED,
    maxWidth: Math.ceil((columnOf(issue.items) / PER_INCH) * PRINTED),
  };
  const items = await fewAtOnce(issue.items, async (item) => {
    const photos = photosOf(item).map((photo, i) => drawnAnew(photo, size, item.files?.[i]));
    return { ...item, imgs: await Promise.all(photos) };
  });
  return { ...issue, items };
}

function failed(error: Error): { ok: false; error: string } {
  return { ok: false, error: error.message };
}

function sayFailed(error = ''): void {
  toast(`Export failed: ${error || 'unknown'}`);
}
