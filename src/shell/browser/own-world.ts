/** The world in which the guards' script runs: beside the page, out of reach of its scripts. */
export const OWN_WORLD = 'kinhaven-guards';
