// What a health record says beside its words, in one line: on its own screen, and on the page over a backup.

import type { Moment } from './document';

export function healthFacts(
  { growth, vaccine, severity, nextDue }: Pick<Moment, 'growth' | 'vaccine' | 'severity' | 'nextDue'>,
  writeDay: (time: string) => string,
): string {
  return [
    growth?.weight && `${growth.weight} kg`,
    growth?.height && `${growth.height} cm`,
    growth?.head && `head ${growth.head} cm`,
    vaccine && `💉 ${vaccine}`,
    severity && `⚠️ ${severity} severity`,
    nextDue && `📅 next: ${writeDay(nextDue)}`,
  ]
    .filter(Boolean)
    .join(' · ');
}
