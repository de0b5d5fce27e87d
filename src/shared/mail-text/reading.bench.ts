import { proposalsFromText } from '../date-engine';
import { categorizeEmail } from './categorize';
import { cleanEmailText, parseSourceText } from './clean';
import {
  composeSummary,
  extractCost,
  extractEventNotes,
  extractLocation,
  extractOriginalSender,
  extractRsvp,
} from './extractors';
import { _khDeskShareLinkId, _khDeskText } from './kinhaven-mail';
import { _khDeskIsRecipe, _khDeskParseRecipe } from './recipe';
import { mayWantSomething } from './requests';
import { defaultSettings } from '../settings';

const LENGTH = 20_000;

const NEWSLETTER = (week: number) => `Oakfield Primary, week ${week}
Dear families, thank you for a wonderful week. The children worked hard on their projects and we were proud of them all.
Mon ${week} September – Year ${week % 6} swimming 9am
Tue ${week + 1} September – Council meeting 7.00pm
The Year 5 excursion will take place on Thursday ${week + 2} October. Please bring a hat and wear sports shoes.
Choir rehearsals run every Wednesday until 16 December at 8am in room ${week}.
Cost: $${week}.50 for each child. RSVP by ${week}/10/2026 to the office.
`;

/** Text built to be slow. Each piece is repeated up to the length of the ordinary letter. */
const hostile: Record<string, (place: number) => string> = {
  'unclosed tags': () => '<style <!-- <head <',
  'endless blanks': (place) => (place % 50 === 0 ? 'Mon, 5 ' : ' '.repeat(400)),
  'blank lines': (place) => (place % 500 === 0 ? '5 March' : '\n \n'),
  numbers: (place) => `${place % 100} `,
  'dates on one line': (place) => `${dayOf(place)} `,
  'dates on lines of their own': (place) => `${dayOf(place)}\n`,
  'times and dates': (place) => `at 14:30 ${dayOf(place)} `,
  'series on one line': (place) => `every Monday ${dayOf(place)} `,
  'series on lines of their own': (place) =>
    `Group ${String.fromCharCode(97 + (place % 26))} Mondays for 26 weeks\n`,
  dashes: () => '-',
  returns: () => '\r',
  'headings of recipes': () => '\nMethod  \n\n',
  'amounts without end': () => '1 ½ ',
  'cards without a line': () => 'A recipe from ',
  'words that ask': () => 'reply bring party ',
  'brackets and capitals': () => '(A at The A ',
  'a word without end': () => 'aGVsbG8',
  'sentences broken into lines': () => `and so on ${'until the line is full '.repeat(3)}\n`,
  'weekdays to weekdays': () => 'Monday to ',
  'bold words': () => '*a ',
  'weeks and their days': (place) => `Week of ${dayOf(place)}\nMonday 2.30 and 4pm\n`,
  'opening hours': () => 'we are open between 2 and ',
};

function dayOf(place: number): string {
  return `${(place % 28) + 1}/${(place % 12) + 1}/${10 + (place % 89)}`;
}

/** Everything that is read out of an e-mail when it arrives. */
export default async function bench(): Promise<{ name: string; value: string }[]> {
  const letter = filled(NEWSLETTER);
  // The first runs are those of a cold engine.
  time(letter);
  const ordinary = { text: time(letter), html: time(letter, true) };
  const rows = [
    { name: `a letter of ${LENGTH} characters`, value: `${ordinary.text.toFixed(1)} ms` },
    { name: 'the same as HTML', value: `${ordinary.html.toFixed(1)} ms` },
  ];
  for (const [name, piece] of Object.entries(hostile)) {
    const worst = Math.max(time(filled(piece)), time(filled(piece), true));
    rows.push({
      name,
      value: `${worst.toFixed(1)} ms, ${(worst / ordinary.text).toFixed(1)} times the letter`,
    });
  }
  return rows;
}

function filled(piece: (place: number) => string): string {
  let text = '';
  for (let place = 1; text.length < LENGTH; place++) text += piece(place);
  return text.slice(0, LENGTH);
}

/** The median of some runs, in milliseconds. */
function time(body: string, isHtml = false): number {
  const times = Array.from({ length: 15 }, () => {
    const start = performance.now();
    read(body, isHtml);
    return performance.now() - start;
  });
  return times.toSorted((a, b) => a - b)[7]!;
}

function read(body: string, isHtml: boolean): void {
  const text = cleanEmailText(isHtml ? { html: body } : { text: body }, { limit: LENGTH });
  proposalsFromText(parseSourceText([body.slice(0, 200), text]), '2026-08-20', 'Newsletter');
  // The uncleaned body too: the engine takes any text.
  proposalsFromText(body, '2026-08-20', 'Newsletter');
  for (const extract of [
    extractCost,
    extractEventNotes,
    extractLocation,
    extractOriginalSender,
    extractRsvp,
  ]) {
    extract(body);
  }
  categorizeEmail('Newsletter', body);
  composeSummary({ text: body }, {});
  mayWantSomething(body);
  const item = { id: 'i', subject: body.slice(0, 1000), [isHtml ? 'html' : 'text']: body };
  _khDeskIsRecipe(item, defaultSettings);
  _khDeskParseRecipe(item);
  _khDeskShareLinkId(_khDeskText(item), defaultSettings);
}
