import { toast } from '../core/basics';
import { byHand } from '../sharing/door';
import { _recipeShareTargetDesk, outgoing, pageOfTarget } from './share-target';

/** The card with the page's margin beside it; a folder is as wide as a newsletter. */
const WIDTHS = { recipe: 430, folder: 760 };
const LONGEST_NAME = 40;

/** Draws the page into a picture file on this computer, and shows it there. */
export async function recipeShareCardDesk(famName: string): Promise<void> {
  const target = _recipeShareTargetDesk();
  if (!target) return;
  toast('Making the picture…');
  try {
    const going = await outgoing(target);
    const answer = await kinhaven.newsletter.image(
      byHand({
        html: pageOfTarget(going, { famName }),
        name: fileNameOf(target.name),
        width: WIDTHS[target.folder ? 'folder' : 'recipe'],
      }),
    );
    if (!answer.ok) return toast(`Could not make the picture${answer.error ? ` — ${answer.error}` : ''}`);
    await kinhaven.showInFolder(answer.filePath);
    toast(`Picture saved & revealed — share it anywhere 🖼${going.undrawn}`);
  } catch (error) {
    console.error('Drawing a recipe failed:', error);
    toast('Could not make the picture');
  }
}

function fileNameOf(name: string): string {
  const words = name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, LONGEST_NAME);
  return `recipe-${words || 'recipe'}`;
}
