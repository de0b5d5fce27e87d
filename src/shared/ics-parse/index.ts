// Reads the calendar files that other programs write (iCalendar, RFC 5545): text in, events for the family calendar and an
// account of the rest out. It keeps no state, reads no clock and touches no network.
export { parseDuration, parseWhen, windowsToIana } from './dates';
export { splitLine, unescapeText, unfold } from './lines';
export { parseICS, type ReadingOptions } from './parse';
export { MAX_EVENTS } from './reading';
export {
  summarise,
  type ImportedEvent,
  type ReadingNote,
  type ReadingResult,
  type ReadingStats,
} from './result';
export { parseRRule } from './rules';
export { WINDOWS_TZ } from './windows-zones';
