// What a family's mail says in words: its clean text, its place, cost and reply-by line, its folder, and whether its dates
// are on the calendar.
export { calendarMatch, type CalendarMatch, type Proposed } from './calendar-match';
export { categorizeEmail, isClearMapping, type Categorized } from './categorize';
export {
  cleanEmailContent,
  cleanEmailText,
  decodeEntities,
  emailParseText,
  parseSourceText,
  dayWritten,
  refDayFor,
} from './clean';
export {
  composeSummary,
  extractCost,
  extractEventNotes,
  extractLocation,
  extractOriginalSender,
  extractRsvp,
} from './extractors';
export {
  COMMENT_HINT,
  _khDeskFromKinhaven,
  _khDeskMarkedKinhaven,
  _khDeskShareLinkId,
  _khDeskText,
  textOfPage,
  wordsOfMail,
  type Service,
} from './kinhaven-mail';
export {
  _khDeskIsRecipe,
  _khDeskLooksLikeRecipe,
  _khDeskParseRecipe,
  _khDeskRecipeRes,
  type ParsedRecipe,
} from './recipe';
export { mayWantSomething } from './requests';
export { _senderEmail } from './sender';
