// A copy away from the house, which isn't offered yet, and what does as well until then.

import { html, type Html } from '../core/markup';

export function offSiteCard(): Html {
  return html`<section class="card" aria-label="Off-site encrypted backup">
    <div class="words">
      <h2>☁️ Off-site encrypted backup</h2>
      <div><span class="tag">Coming soon</span></div>
    </div>
    <div class="stack">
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
    </div>
  </section>`;
}
