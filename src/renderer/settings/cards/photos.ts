import { startArchiver } from '../../core/family/archive-line';
import { attempt, toast } from '../../core/basics';
import { html } from '../../core/markup';
import { HOST, state } from '../../core/state';
import { refresh } from '../../core/views';
import { keepChange } from '../../sharing/change';
import { entry, line, type Card } from '../card';

export const photos: Card = {
  draw() {
    const { photoFolder } = state.config;
    return entry(
      '🖼',
      'Photos & storage',
      html`<div class="boxed">
          <p>
            <b>📍 Your family's photos live on this computer</b> — saved automatically into Kinhaven's archive
            as ordinary files, laid out by year. Photos from your phone and filed emails land there on their
            own; nothing needs setting up.
          </p>
          <button class="button small" data-do="revealArchiveFolder">Show me the files</button>
          <p class="quiet small">
            These are your original files, filed by year. Captions and taken-dates travel in the archive's
            records, not in the files themselves — for a copy where every photo is
            <b>named with its caption</b> (plus one page showing them all, captions included), use Reclaim
            your data → 💾 Back up everything. That backup is also your no-lock-in export if you ever leave.
          </p>
        </div>
        ${line(
          html`<b class="main">Also import a folder of photos from this ${HOST}</b>
            <small>
              ${
                photoFolder
                  ? html`<code>${photoFolder}</code>`
                  : `Optional — point Kinhaven at photos already on this ${HOST} (a Photos export, an old “Camera uploads”) and it copies the lot into the archive, filed by the date each was taken.`
              }
            </small>
            <small>
              They are kept as files, and show on no page of Kinhaven. To see photos here, bring them in under
              Reclaim your data → Photos, videos or a folder on this ${HOST}.
            </small>`,
          html`<button class="button small" data-do="changePhotoFolder">
            ${photoFolder ? 'Change' : 'Choose folder…'}
          </button>`,
        )}`,
    );
  },
  actions: { changePhotoFolder },
};

export async function changePhotoFolder(): Promise<void> {
  const picked = await kinhaven.dialogs.pickFolder();
  if (!picked.ok) {
    if (!picked.canceled) toast(picked.error || 'That folder couldn’t be read. Try another one.');
    return;
  }
  Object.assign(state.config, { photoFolder: picked.folder, photoCount: picked.imageCount });
  await keepChange('config', { draw: () => refresh('settings'), say: 'Photo folder updated ✓' });
  void attempt('Archive', startArchiver);
}
