// Finds the recipe in an e-mail and takes it apart. The phones know recipes by the same signs.
import type { InboxItem } from '../document';
import { _khDeskMarkedKinhaven, _khDeskText, type Service } from './kinhaven-mail';

export interface ParsedRecipe {
  /** Never blank. */
  title: string;
  ingredients: string;
  method: string;
}

/** A line begins with these and not with breaks: so each line is looked at once, however many blank ones stand before it. */
const BLANKS = '[^\\S\\n\\r\\u2028\\u2029]*';
const BASKET = '(?:🧺\\s?)?';
const COOK = '(?:👩\u200d?🍳\\s?)?';
const heading = (sign: string, words: string) =>
  new RegExp(`^${BLANKS}${sign}(?:${words})\\s*(?:\\n|:)`, 'im');

const PATTERNS = {
  ing: heading(BASKET, "INGREDIENTS?|You['’]?ll need|You will need|What you need"),
  meth: heading(COOK, 'METHOD|INSTRUCTIONS?|DIRECTIONS|STEPS|PREPARATION|To make'),
  /** For one line. */
  qtyLine:
    /^\s*(?:[-•*·]\s*)?(?:\d[\d/.,½¼¾\s]*|[½¼¾]\s*)(?:x\s*)?(?:cups?|tbsps?|tablespoons?|tsps?|teaspoons?|k?g|grams?|ml|l|lit(?:re|er)s?|oz|ounces?|lbs?|pounds?|cloves?|slices?|cans?|tins?|packets?|pinch(?:es)?|sticks?|bunch(?:es)?|sprigs?|rashers?|fillets?|eggs?)\b/i,
  verbs:
    /\b(?:preheat|simmer|whisk|knead|marinate|bake|boil|fold in|stir in|dice|drizzle|garnish|grease|combine|until golden|degrees|oven)\b|\d\s?°/gi,
};

const OWN_HEADING = new RegExp(
  `${heading(BASKET, 'Ingredients').source}|${heading(COOK, 'Method').source}`,
  'im',
);
/** `xx Jo` and `Jo xx`. */
const KISSES = `x[xo]+\\b|[^\\s\\d]+(?:[^\\S\\n]+[^\\s\\d]+)?[^\\S\\n]+x[xo]+${BLANKS}$`;
const END = new RegExp(
  `Shared from Kinhaven|Start your own at|^${BLANKS}(?:Shared with|Unsubscribe\\b|Sent from my |--\\s*\\n|(?:Love|Cheers|Regards),|Kind regards|${KISSES})`,
  'im',
);
const FORWARDED = /^\s*(?:(?:fwd?|re)\s*:\s*)*/i;

const SHARED_TITLE_LENGTH = 80;

export function _khDeskRecipeRes(): typeof PATTERNS {
  return PATTERNS;
}

/** Replies count too: many a recipe comes as the answer to a question for it. */
export function _khDeskIsRecipe(it: InboxItem, service: Service): boolean {
  const s = _khDeskText(it);
  if (!s) return false;
  if (!_khDeskMarkedKinhaven(it, service, s)) return _khDeskLooksLikeRecipe(s, it);
  return OWN_HEADING.test(s) || (it.subject ?? '').replace(FORWARDED, '').startsWith('🍳');
}

/** Whether a text is built like a recipe. One word alone never tells: a bake sale is none. */
export function _khDeskLooksLikeRecipe(s: string, it: InboxItem): boolean {
  const { ing, meth, verbs } = PATTERNS;
  const headings = Number(ing.test(s)) + Number(meth.test(s));
  if (headings === 2) return true;
  const quantities = s.split('\n').filter(isQuantity).length;
  const words = s.match(verbs)?.length ?? 0;
  if (headings === 1 && (quantities >= 2 || words >= 2)) return true;
  if (/\brecipe\b/i.test(it.subject ?? '') && (headings === 1 || quantities >= 2)) return true;
  return quantities >= 4 && words >= 2;
}

export function _khDeskParseRecipe(it: InboxItem): ParsedRecipe {
  // Most mail says everything twice, as text and as markup: read as one, the recipe would hold itself again. And `3 bean chili` is
  // its name.
  const readings = [
    { ...it, subject: '', html: '' },
    { id: it.id, html: it.html },
  ].map((part) => read(_khDeskText(part)));
  const found =
    readings.find(({ ingredients, method }) => ingredients && method) ??
    readings.find(({ ingredients, method }) => ingredients || method) ??
    read('');
  return { title: titleOf(it) || 'Recipe', ...found };
}

function titleOf(it: InboxItem): string {
  const subject = (it.subject ?? '').replace(FORWARDED, '').replace(/^🍳\s*/, '');
  // "Lemon tart — from Grandma": nothing behind it holds another dash of that length.
  const last = Math.max(0, subject.lastIndexOf('—'));
  const sender = subject.slice(last).search(/[—-]\s*from\s/i);
  const title = (sender < 0 ? subject : subject.slice(0, last + sender))
    .trim()
    .replace(/^recipe\s*[:–-]\s*/i, '');
  return (it.shareText && sharedTitle(_khDeskText(it))) || title;
}

/** The subject of a mail that only links to a recipe is its sender's. The page names the recipe below its first line. */
function sharedTitle(s: string): string {
  const start = s.search(/A recipe from /i);
  const lineEnd = start < 0 ? -1 : s.indexOf('\n', start);
  if (lineEnd < 0) return '';
  const [line = ''] = s.slice(lineEnd).trimStart().split('\n', 1);
  const title = line.slice(0, SHARED_TITLE_LENGTH).trim();
  return title.length > 1 ? title : '';
}

function read(s: string): Omit<ParsedRecipe, 'title'> {
  const { ing, meth } = PATTERNS;
  const method = section(s, meth, [END]);
  const ingredients = section(s, ing, [meth, END]) || (method && listIn(before(s, meth).split('\n')));
  if (ingredients || method) return { ingredients, method };
  const lines = s.split('\n');
  const last = lines.findLastIndex(isQuantity);
  if (last < 0) return { ingredients, method };
  return {
    ingredients: listIn(lines.slice(0, last + 1)),
    method: before(lines.slice(last + 1).join('\n'), END).trim(),
  };
}

/** The list with which some lines end. It may have no heading, or one that says more: `Ingredients (serves 4)`. */
function listIn(lines: readonly string[]): string {
  const heading = lines.findIndex((line) => /^\W*ingredients\b/i.test(line));
  const first = lines.findIndex(lines.some(isQuantity) ? isQuantity : isItem);
  if (heading < 0 && first < 0) return '';
  // `1 onion` above `500g mince` names no unit, and `salt` between them no number.
  const blank = lines.findLastIndex((line, at) => at < first && !line.trim());
  const top = lines.findIndex((line, at) => at === first || (at > blank && isItem(line)));
  const above = lines.findLastIndex((line, at) => at < top && !!line.trim() && !isItem(line));
  return lines
    .slice((heading < 0 ? above : heading) + 1)
    .map((line) => line.trim())
    .filter(Boolean)
    .join('\n');
}

/** Not the `-----` and `*From:*` above what was forwarded. */
function isItem(line: string): boolean {
  return /^\s*(?:[•·½¼¾\d]|-(?!-)|\*\s)/.test(line);
}

function section(s: string, start: RegExp, ends: readonly RegExp[]): string {
  const found = start.exec(s);
  if (!found) return '';
  const text = ends.reduce(before, s.slice(found.index + found[0].length));
  return text
    .split('\n')
    .map((line) => line.trim())
    .join('\n')
    .trim();
}

function before(text: string, end: RegExp): string {
  const at = text.search(end);
  return at < 0 ? text : text.slice(0, at);
}

function isQuantity(line: string): boolean {
  return PATTERNS.qtyLine.test(line);
}
