// A pass over a run whose parts come from the service.

import type { StreamPass } from '../passing';

export const streamPass: StreamPass = async (run, { _srWrite }) => {
  _srWrite(run, { r: { state: 'interrupted', reason: 'interrupted' } });
};
