// A copy away from the house, which isn't offered yet, and what does as well until then.

import { html, type Html } from '../core/markup';
import { hubCard } from './hub-card';

export function offSiteCard(): Html {
  return hubCard(
    '☁️',
    'Off-site encrypted backup',
    html`<div><span class="tag">Coming soon</span></div>`,
    html`<div class="stack">
      <p>
        A fire-safe copy, kept away from the house. If this computer is lost, stolen, broken or flooded, your
        archive isn’t — and a new computer gets everything back.
      </p>
      <p>
        It will be encrypted on this computer before it leaves, so the storage service only ever holds a
        sealed box that it cannot open.
      </p>
      <p>
        Until it arrives, the drive backup above protects you the same way if the drive lives somewhere other
        than home: a desk at work, a grandparent’s house. Two homes, one story.
      </p>
    </div>`,
  );
}
