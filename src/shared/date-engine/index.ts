// Reads the dates out of a family's mail: text and the day it was written in, calendar proposals out.
export { contextForCandidate, proposalsFromText, type DateProposal } from './proposals';
export { groupBy } from './layout';
export { titleForCandidate } from './titles';
export { extractDates } from './dates';
export { sharesSignificantWord } from './wording';
export { getMonthIndex, MONTH } from './words';
export type { DateCandidate } from './candidates';
