// The entry of a page that loads the census as a script of its own: there it is a global.

import { KinhavenCensus } from './index';

Object.assign(globalThis, { KinhavenCensus });

export { KinhavenCensus };
