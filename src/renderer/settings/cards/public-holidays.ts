// The region whose public holidays stand on the calendar of everybody in the family.

import { ATTRIBUTION, label, NONE, regions } from '../../../shared/holidays';
import { guessHolidayRegion, holidayRegion } from '../../calendar/holidays';
import { toast } from '../../core/basics';
import { html, type Html } from '../../core/markup';
import { emitSyncOp } from '../../core/outbox';
import { state } from '../../core/state';
import { refresh } from '../../core/views';
import { keepChange } from '../../sharing/change';
import { changeTime } from '../../sharing/latest';
import { keepsArchive } from '../../sharing/stays-here';
import { entry, type Card } from '../card';

export const publicHolidays: Card = {
  draw() {
    const region = holidayRegion();
    const shown = region === NONE ? '' : region;
    return entry(
      '🎉',
      'Public holidays',
      html`<p>
          ${
            shown
              ? html`Showing <b>${label(shown)}</b> on the family calendar — for everyone in the family.`
              : 'Not shown. Pick your region and your public holidays appear on the family calendar.'
          }
        </p>
        ${
          keepsArchive()
            ? html`<p class="quiet">
                Set this on your phone (Settings → Date format → Public holidays) — this computer is the
                family’s archive and follows it.
              </p>`
            : picker(shown)
        }
        <p class="faint small">${ATTRIBUTION}</p>`,
    );
  },
  actions: {
    setHolidayRegion: (control) =>
      setHolidayRegion((control as HTMLSelectElement).value || control.dataset['region'] || ''),
  },
};

function picker(shown: string): Html {
  const guess = state.config.holidayRegion ? '' : guessHolidayRegion();
  const button = (region: string, words: string): Html =>
    html`<button class="button small" data-do="setHolidayRegion" data-region="${region}">${words}</button>`;
  return html`<select class="field" aria-label="Your region" data-on-change="setHolidayRegion">
      <option value="" disabled ${!shown && 'selected'}>Choose your region…</option>
      ${byCountry().map(
        ([country, of]) =>
          html`<optgroup label="${country}">
            ${of.map(
              ({ code, name }) =>
                html`<option value="${code}" ${code === shown && 'selected'}>${name}</option>`,
            )}
          </optgroup>`,
      )}
    </select>
    <div class="row">
      ${shown && button(NONE, 'Turn holidays off')} ${guess && button(guess, `Use ${label(guess)}`)}
    </div>`;
}

type Region = ReturnType<typeof regions>[number];

function byCountry(): [country: string, regions: Region[]][] {
  const groups: [string, Region[]][] = [];
  for (const region of regions()) {
    const last = groups.at(-1);
    if (last?.[0] === region.country) last[1].push(region);
    else groups.push([region.country, [region]]);
  }
  return groups;
}

export async function setHolidayRegion(region: string): Promise<void> {
  if (!region) return;
  const { config } = state;
  // The relay takes no changes from it.
  if (keepsArchive()) return toast('Set this on your phone — this computer is the family’s archive');
  const updatedAt = changeTime(config.holidayRegionAt);
  Object.assign(config, { holidayRegion: region, holidayRegionAt: updatedAt });
  await keepChange('config', {
    tell: () => emitSyncOp({ kind: 'holiday-region-op', region, updatedAt }),
    draw: () => refresh('settings'),
    say: region === NONE ? 'Public holidays turned off' : `🎉 ${label(region)} holidays are on the calendar`,
    sync: true,
  });
}
