// Which folder an e-mail belongs in, by the words that it uses.

export type Category =
  | 'School'
  | 'Health'
  | 'Sport'
  | 'Finance'
  | 'Events'
  | 'Childcare'
  | 'Admin'
  | 'Personal';

export interface Categorized {
  category: Category;
  folderName: string;
  /** The family's own folder that is, or clearly means, that one. */
  matchedExistingId: string | null;
  /** 0 to 1. */
  confidence: number;
  /** The words that told. */
  keywords: string[];
}

/** The first of equals wins. */
// prettier-ignore
const taxonomy: readonly { category: Category; folderName: string; keywords: readonly string[] }[] = [
  {
    category: 'School',
    folderName: 'School',
    keywords: [
      'school', 'semester', 'term', 'report card', 'reports', 'parent lounge', 'principal', 'headmaster',
      'head of junior school', 'head of school', 'teacher', 'classroom', 'homework', 'assignment', 'excursion', 'uniform',
      'tuckshop', 'canteen', 'newsletter', 'enrolment', 'parent-teacher', 'assembly', 'back on', 'return to school',
      'first day back', 'college', 'primary', 'kindergarten',
    ],
  },
  {
    category: 'Health',
    folderName: 'Health',
    keywords: [
      'doctor', 'gp', 'dentist', 'orthodontist', 'appointment', 'vaccination', 'immunisation', 'immunization',
      'prescription', 'pharmacy', 'clinic', 'hospital', 'specialist', 'medicare', 'results', 'referral', 'optometrist',
    ],
  },
  {
    category: 'Sport',
    folderName: 'Sport & Activities',
    keywords: [
      'training', 'game', 'match', 'tournament', 'coach', 'team', 'fixture', 'season', 'club', 'practice', 'swimming',
      'soccer', 'netball', 'football', 'cricket', 'dance', 'gymnastics',
    ],
  },
  {
    category: 'Finance',
    folderName: 'Bills & Finance',
    keywords: [
      'invoice', 'payment', 'due', 'overdue', 'statement', 'fee', 'fees', 'account balance', 'bpay', 'direct debit',
      'receipt', 'bill', 'rates', 'subscription', 'renewal',
    ],
  },
  {
    category: 'Events',
    folderName: 'Events & Parties',
    keywords: [
      'party', 'birthday', 'rsvp', 'celebration', 'invite', 'invitation', 'wedding', 'gathering', 'get-together',
      'dinner', 'bbq',
    ],
  },
  {
    category: 'Childcare',
    folderName: 'Childcare',
    keywords: [
      'daycare', 'childcare', 'kindy', 'long day care', 'nanny', 'babysitter', 'oshc', 'vacation care',
    ],
  },
  {
    category: 'Admin',
    folderName: 'Admin & Documents',
    keywords: [
      'council', 'registration', 'license', 'licence', 'passport', 'insurance', 'government', 'centrelink', 'form',
      'application', 'renewal notice',
    ],
  },
  {
    category: 'Personal',
    folderName: 'Letters & Cards',
    keywords: ['letter', 'card', 'note', 'photos', 'family update'],
  },
];

/** Names that families give their folders, and the folder that each means. */
const CLEAR_MAPPINGS = new Map([
  ['school stuff', 'school'],
  ['school & sports', 'school'],
  ['health & medical', 'health'],
  ['bills', 'bills & finance'],
  ['finance', 'bills & finance'],
  ['parties', 'events & parties'],
  ['documents', 'admin & documents'],
  ['letters', 'letters & cards'],
  ['cards', 'letters & cards'],
]);

/** A word in the subject counts twice. An e-mail without any of the words is personal, with confidence 0. */
export function categorizeEmail(
  subject: string | null | undefined,
  body: string | null | undefined,
  existingFolders?: readonly { id: string; name?: string }[] | null,
): Categorized {
  const [head, text] = [(subject ?? '').toLowerCase(), (body ?? '').toLowerCase()];
  const scored = taxonomy.map(({ category, folderName, keywords }) => {
    const weights = keywords.map((keyword) => 2 * countOf(keyword, head) + countOf(keyword, text));
    return {
      category,
      folderName,
      score: weights.reduce((sum, weight) => sum + weight, 0),
      keywords: keywords.filter((_, place) => weights[place]! > 0),
    };
  });
  const most = scored.reduce((top, each) => (each.score > top.score ? each : top));
  const { category, folderName, score, keywords } = most.score > 0 ? most : scored.at(-1)!;
  const target = folderName.toLowerCase();
  const existing = existingFolders?.find(({ name }) => {
    const own = (name ?? '').toLowerCase();
    return own === target || isClearMapping(own, target);
  });
  return {
    category,
    folderName,
    matchedExistingId: existing?.id ?? null,
    confidence: Math.min(1, score / 3),
    keywords,
  };
}

export function isClearMapping(existingName: string, targetName: string): boolean {
  return CLEAR_MAPPINGS.get(existingName) === targetName;
}

/** How often a keyword stands in a text as whole words. */
function countOf(keyword: string, text: string): number {
  const isWordAt = (position: number) => /\w/.test(text[position] ?? '');
  let count = 0;
  for (let at = text.indexOf(keyword); at >= 0; at = text.indexOf(keyword, at + keyword.length)) {
    if (!isWordAt(at - 1) && !isWordAt(at + keyword.length)) count++;
  }
  return count;
}
