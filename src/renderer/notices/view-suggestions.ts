// One gentle suggestion for each view, shown when it is entered.

import { counted } from '../../shared/counts';
import { birthdayLabel } from '../../shared/days';
import { isWordless } from '../../shared/moment-words';
import { call } from '../core/hooks';
import { html, type Html } from '../core/markup';
import { firstMoments } from '../core/records/long-timeline';
import { state } from '../core/state';
import { refresh } from '../core/views';
import { cadenceLabel, hasWords, isNewsletterReady, newsletterDue } from '../moments/readiness';
import { isInDraft } from '../newsletter/draft';
import { upcomingBirthdays } from '../people/birthdays';
import { layOutNewsletter } from './feature-suggestion';
import { _dismissedNudges, hideBar, showMessage, type Message } from './nudge-bar';
import { giveRoomBack } from './room';
import { keepsArchive } from '../sharing/stays-here';

type Suggestion = Message | null;

const BIRTHDAY_DAYS = 7;

let suggestedIn = '';

export async function showNudge(view: string): Promise<void> {
  const suggestion = _dismissedNudges.has(view) ? null : await suggestions[view]?.();
  // Some views ask the host first; meanwhile another may have been opened, or this one's message closed.
  if (state.view !== view) return;
  hideBar();
  // Where a parent is already, the view stands still.
  if (suggestedIn !== view) giveRoomBack();
  suggestedIn = view;
  if (suggestion && !_dismissedNudges.has(view)) showMessage(suggestion);
}

/** Each answers the first that fits the family and leads somewhere. */
const suggestions: { readonly [view: string]: (() => Suggestion | Promise<Suggestion>) | undefined } = {
  async timeline() {
    const addContext = { label: 'Add context', run: () => call('startPhotoContext') };
    const wordless = firstMoments()?.wordless ?? state.events.filter(isWordless).length;
    if (wordless)
      return {
        text: html`<b>${counted(wordless, 'photo')}</b> here ${wordless === 1 ? 'has' : 'have'} no story yet —
          add context before the years blur it?`,
        button: addContext,
      };
    const answer = await kinhaven.archive.count();
    if (answer.ok && answer.count)
      return {
        text: html`I'm watching <b>${counted(answer.count, 'photo')}</b> in your archive. Want to add a few
          words to some, so you remember what was happening?`,
        button: addContext,
      };
    return {
      text: html`Capture the small things — the odd thing they said, the pet lizard called Kevin, the first
      wobbly tooth. They're the ones you forget.`,
      button: { label: 'Capture a moment', run: () => call('openComposer') },
    };
  },

  search() {
    const birthday = upcomingBirthdays(BIRTHDAY_DAYS).find(({ kind }) => kind === 'person');
    if (birthday) {
      const { id, name, days, turning } = birthday;
      return {
        text: html`🎂 It's <b>${name}'s</b> birthday ${birthdayLabel(days)} — they turn ${turning}. Want to
          send a memory of them and ${state.family[0]?.name || 'the kids'}?`,
        button: { label: 'Make a card', run: () => call('birthdayMemory', id) },
      };
    }
    if (keepsArchive() || !newsletterDue()) return null;
    return {
      text: html`Your ${cadenceLabel()} newsletter is due — ${readyMoments()} captioned and waiting for the
      grandparents.`,
      button: { label: 'Lay it out', run: layOutNewsletter },
    };
  },

  health() {
    if (state.events.some(({ type }) => type === 'medicine')) return null;
    return {
      text: html`Next time someone's poorly, log the dose here — then <b>"when did I last give it?"</b> always
        has an answer, even at 3am.`,
      button: { label: 'Log a dose', run: () => call('openHealthMed') },
    };
  },

  async inbox() {
    // Mail that is here came from somewhere: the other parent may have connected it.
    if (state.inbox.length || (await kinhaven.email.getConfig()).configured) return null;
    return {
      text: html`Connect your email and I'll catch the school dates you forward —
        <b>never miss a mufti day again.</b>`,
      button: { label: 'Connect email', run: () => call('openEmailSetup') },
    };
  },

  newsletter() {
    if (keepsArchive()) return null;
    // Those that are laid out below wait for nobody.
    if (!state.events.some((moment) => isNewsletterReady(moment) && !isInDraft(moment))) return null;
    return {
      text: html`${readyMoments()} captioned and ready — shall we lay out a newsletter for the grandparents?`,
      button: { label: 'Generate', run: generate },
    };
  },

  family() {
    if (keepsArchive()) return null;
    const run = (): void => call('openPeople');
    if (!state.people.length)
      return {
        text: html`Add the grandparents, aunts and uncles — they can get your newsletter, and even send photos
        straight into the kids' story.`,
        button: { label: 'Add people', run },
      };
    if (state.people.some(({ canReceive }) => canReceive)) return null;
    return {
      text: html`No one's set to receive the newsletter yet. Tick 📬 on the people who'd love it.`,
      button: { label: 'Edit people', run },
    };
  },

  gallery() {
    const drawings = state.events.filter(({ type }) => type === 'drawing');
    if (!drawings.length)
      return {
        text: html`Drowning in fridge art? Photograph the pile and I'll file it by child — then you can
          <b>recycle the paper guilt-free.</b>`,
        button: { label: 'Add drawings', run: () => call('addDrawings') },
      };
    const untitled = drawings.filter((drawing) => !hasWords(drawing));
    const [first] = untitled;
    if (!first) return null;
    return {
      text: html`<b>${counted(untitled.length, 'drawing')}</b> ${untitled.length === 1 ? 'has' : 'have'} no
        title yet — a few words now ("our house, age 4") makes ${untitled.length === 1 ? 'it' : 'them'}
        findable forever.`,
      button: { label: 'Add titles', run: () => call('openDrawing', first.id) },
    };
  },
};

/** The view is open already; switching to it would bring back the suggestion that was just followed. */
function generate(): void {
  refresh('newsletter');
  void call('buildNewsletter');
}

/** "3 moments are" */
function readyMoments(): Html {
  const ready = state.events.filter(isNewsletterReady).length;
  return html`<b>${counted(ready, 'moment')}</b> ${ready === 1 ? 'is' : 'are'}`;
}
