// What Kinhaven can do, one card a feature: the claim on its front, the steps on its back. The texts are markup of our
// own: <em> is the headline's gold line, <b> a label of the app, <i> something a person says.

export interface FeatureCard {
  /** The card's identity, not its place: 12 stands after 10. */
  n: number;
  /**
   * A plain phrase on each card, without the tags that the title uses. It isn't tied to the steps,
   * though card 12 has the same words, "Just say it", here and as the heading of its back, so a
   * change to one leaves the other as it was.
   */
  kicker: string;
  /**
   * Two lines on each card, parted by a single break written by hand, with the whole second line
   * in gold. The break may fall inside a sentence, as on card 7 after "The recipes that only", so
   * after a change of wording each half has to be measured by itself against the column's width,
   * not the title as a whole.
   */
  title: string;
  /**
   * Running text without tags or breaks of its own, so unlike the title it is left to wrap where
   * it is shown. As the texts are markup, a literal ampersand or less-than sign would have to be
   * written as an entity. What a person says stands in curly quotes here, as on card 12, while the
   * steps also set it in italics.
   */
  sub: string;
  /** In place of a drawing: the kind of real page that the host shows on the card. */
  sheet?: Sheet;
}

/**
 * Card 7 names the recipe and card 8 the newsletter; the other nine leave the field out. Since
 * CARDS is typed, a misspelt kind doesn't compile, and a new one has to be added here before a
 * card can name it. The value says only which page is wanted: its content isn't held in this data,
 * so whoever shows the card has to supply it.
 */
export type Sheet = 'recipe' | 'newsletter';

/**
 * Found through the card's number, never through its place: the last card stands at index 10 but
 * has n 12, so its back is STEPS[12], while STEPS[11] is undefined. The two tables hold the same
 * numbers now, 1 to 10 and 12, but no type enforces that. A card added without its steps still
 * compiles and has no back face at run time, so add, remove or renumber both together.
 */
export interface FeatureSteps {
  /**
   * The task that the steps carry out, where the front's title makes a claim: card 5 promises that
   * Kinhaven adds the date, and its back is headed "Turn an email into a date". It is plain text
   * on one line, so the gold and the hand-set break of a title have no counterpart here.
   */
  h: string;
  /**
   * Not the card's own text of the same name: that one explains the feature in sentences, this one
   * is a brief remark on the task, such as "About a minute, once." The field is required, unlike
   * the sheet of a card, so an entry has to give a string even if it has nothing to add.
   */
  sub: string;
  /**
   * One entry a step, in the order of doing. The entries carry no numbers, so their place alone
   * tells the order, and later ones lean on earlier ones: on card 5 "Forward the school email to
   * it" means the address copied in the step before. Four steps are usual, but card 9 has five, so
   * a layout can't count on four. Bold labels are copies of the app's wording, emoji included;
   * nothing links them, so a label renamed in the app has to be changed here by hand.
   */
  list: readonly string[];
}

/** In the order of showing. Each line of a headline fits a column of 322 pixels at 31 pixels. */
export const CARDS: readonly FeatureCard[] = [
  {
    n: 1,
    kicker: 'Built for two homes',
    title: 'Both parents.<br><em>One family archive.</em>',
    sub: 'Calendars, to-dos, lists and photos stay in step across two devices or homes — synced in realtime.',
  },
  {
    n: 2,
    kicker: 'Yours to pass on',
    title: 'Your memories.<br><em>Not an algorithm’s.</em>',
    sub: 'Nothing decides what resurfaces. No ads, no strangers, no ranking — a timeline kept and curated by you, to pass on to your children to cherish.',
  },
  {
    n: 3,
    kicker: 'Shared, or private',
    title: 'One calendar.<br><em>One list. Both of you.</em>',
    sub: 'Add it on your phone and it is on theirs. Groceries, appointments, the school run — nobody has to be told twice. Or keep a list private, just for you.',
  },
  {
    n: 4,
    kicker: 'Voice or text',
    title: 'Capture it now,<br><em>caption it later.</em>',
    sub: 'A photo or a video, and a caption by voice or by text. The context stays with it, so it is still fresh when you look back in years.',
  },
  {
    n: 5,
    kicker: 'Read for you',
    title: 'Forward the email.<br><em>Kinhaven adds the date.</em>',
    sub: 'Kinhaven finds what is happening and when, and offers it to your calendar. You just approve.',
  },
  {
    n: 6,
    kicker: 'Plans change',
    title: 'Something changed?<br><em>Hold, drag, done.</em>',
    sub: 'Move a calendar event to a new time in one gesture, or bump it to tomorrow or next week. Both phones follow it across.',
  },
  {
    n: 7,
    kicker: 'Written down at last',
    title: 'The recipes that only<br><em>ever lived in your head.</em>',
    sub: 'Start your family recipe book with your own favourites, then ask Nan for hers. Share them with friends, and pass them on to your kids.',
    sheet: 'recipe',
  },
  {
    n: 8,
    kicker: 'For your closest circle',
    title: 'For family and friends.<br><em>Not the open internet.</em>',
    sub: 'Pick the moments, pick who receives it, generate and send. Not everything belongs on social media — keep it in your circle.',
    sheet: 'newsletter',
  },
  {
    n: 9,
    kicker: 'Never the day after',
    title: 'Never forget an<br><em>important day again.</em>',
    sub: 'Add birthdays as you go, and your friends’ kids’ names and birthdays as they happen. Set a reminder in advance, so you don’t forget next year.',
  },
  {
    n: 10,
    kicker: 'You own the originals',
    title: 'Bring your photos<br><em>home. You own them.</em>',
    sub: 'Take your archive back out of the cloud and onto your own computer or hard drive. Browse it in Kinhaven there, or open the folder like any other.',
  },
  {
    n: 12,
    kicker: 'Just say it',
    title: 'Say it out loud.<br><em>Kinhaven files it.</em>',
    sub: 'Tap 🎙 and talk: “add Mia’s birthday party to the 12th of October”, “show me grandma’s pie recipe”, “add milk to the shopping list”. It shows you what it heard — you check, then save.',
  },
];

/** The back faces, by their card's number. */
export const STEPS: { readonly [n: number]: FeatureSteps } = {
  1: {
    h: 'Add your co-parent',
    sub: 'About a minute, once.',
    list: [
      'In <b>Settings</b>, tap <b>👪 Add your co-parent</b>.',
      'Show them the QR code, or send them the short code.',
      'On their phone they tap <b>I was invited</b> and scan it.',
      'That is it. What either of you adds now turns up on both phones.',
    ],
  },
  2: {
    h: 'Find anything, any time',
    sub: 'Nothing is hidden or reordered.',
    list: [
      'Tap <b>📸</b> for your family timeline, newest first.',
      'Tap a child’s name to see only their moments.',
      'Or search a word — captions, notes and dates are all searchable.',
      'Scroll back as far as you like. It is all still there.',
    ],
  },
  3: {
    h: 'Share a date or a list',
    sub: 'Both phones, straight away.',
    list: [
      'Tap <b>📅 Calendar</b> for dates, or <b>📝 Lists</b> for everything else.',
      'Pick <b>✅ To-Do</b>, <b>🛒 Shopping</b>, <b>🍳 Recipes</b> or <b>🗒 Notes</b>.',
      'Tap <b>＋</b> and type it in. Your co-parent has it immediately.',
      'Want one to yourself? Set that list to private and only you see it.',
    ],
  },
  4: {
    h: 'Save a moment',
    sub: 'Before you put your phone down.',
    list: [
      'Tap the big <b>＋</b> button and take a photo or a video.',
      'Tap <b>🎙</b> and just say the caption, or type it instead.',
      'Tap the child it belongs to.',
      'Tap <b>Save</b>. It is backed up and on the other phone.',
    ],
  },
  5: {
    h: 'Turn an email into a date',
    sub: 'Works with attachments too.',
    list: [
      'Open <b>📧 Inbox</b> and copy your family’s email address.',
      'Forward the school email to it.',
      'Open it in Kinhaven — it shows you the dates it found.',
      'Tap the right one. It is on your calendar.',
    ],
  },
  6: {
    h: 'Move something that changed',
    sub: 'One gesture, no forms.',
    list: [
      'Open <b>📅 Calendar</b> and find the event.',
      'Press and hold it for a moment.',
      'Drag it to the new day or time, and let go.',
      'Both phones update. Nobody has to be told.',
    ],
  },
  7: {
    h: 'Start your recipe book',
    sub: 'Share with anyone, app or no app.',
    list: [
      'Open <b>📝 Lists</b> and tap <b>🍳 Recipes</b>.',
      'Tap <b>＋ Add recipe</b> — name, ingredients, method.',
      'Add a photo of it if you have one.',
      'Tap <b>📤 Share this recipe</b> and send it to whoever asked.',
    ],
  },
  8: {
    h: 'Send the month out',
    sub: 'Nothing for them to install.',
    list: [
      'Open <b>Newsletter</b> and tap <b>✍️ Create a newsletter</b>.',
      'Pick the moments you want in it.',
      'Tap <b>📧 Who gets this newsletter?</b> and choose who.',
      'Tap <b>📧 Send it now</b>. It arrives as an ordinary email.',
    ],
  },
  9: {
    h: 'Never miss one again',
    sub: 'Set it once.',
    list: [
      'Open <b>Contacts</b> and tap <b>＋ Add a contact</b>.',
      'Fill in <b>Their birthday</b>.',
      'Under <b>Their kids</b>, tap <b>＋ Add a child</b> for each of theirs — name and date.',
      'Choose a <b>Birthday reminder</b> — from the day itself to several weeks ahead.',
      'It comes round every year on its own.',
    ],
  },
  10: {
    h: 'Take your archive home',
    sub: '',
    list: [
      'Install <b>Kinhaven</b> on your computer.',
      'On your phone: <b>Settings → 🖥 Connect your computer</b>, and scan the code.',
      'Leave it open now and then. Your originals copy across to your own drive.',
      'Browse them in <b>Kinhaven on the computer</b>, or open the folder like any other.',
    ],
  },
  12: {
    h: 'Just say it',
    sub: 'The mic files it, you check it.',
    list: [
      'Tap the <b>🎙</b> button at the bottom of any screen.',
      'Say it the way you would say it to a person: <i>“add bread and cheese to the shopping list”</i>.',
      'Ask, and it takes you there: <i>“show me the 11th of October on my calendar”</i>, <i>“show me grandma’s pie recipe”</i>.',
      'Kinhaven shows what it understood. You fix a word if you need to, then save.',
    ],
  },
};
