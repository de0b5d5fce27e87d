// Counts what a device holds of the family's records, without a word of them, and compares two such counts: to show
// that nothing was lost when the family's authority moved from one device to another. Neither the host nor the page
// loads it; the phones' diagnostics and the reconciling tool count with this same module.

import { CENSUS_V, censusOf, DOMAINS } from './census';
import { compareCensus } from './compare';
import { _fp } from './fingerprint';
import { formatReport } from './report';

export type { Census, CensusClass, CensusOptions, CensusView, MediaRow } from './census';
export type { ClassRow, Comparison, MediaComparison } from './compare';

export const KinhavenCensus = { CENSUS_V, DOMAINS, censusOf, compareCensus, formatReport, _fp };
