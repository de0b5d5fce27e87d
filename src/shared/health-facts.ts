// What a health record says beside its words, in one line: on its own screen, and on the page over a backup.

import type { Moment } from './document';

/**
 * "24,6" and "24.6 kg" as "24.6". What isn't a number of that unit stays as it was typed, such as a height of "1.35 m" among
 * centimetres.
 */
export function sizeIn(unit: string, typed = ''): string {
  const number = typed.replace(/^(\d*),(?=\d)/, '$1.').replace(new RegExp(`\\s*${unit}$`, 'i'), '');
  return Number.isNaN(Number(number)) ? typed : number;
}

function withUnit(unit: string, typed: string): string {
  const size = sizeIn(unit, typed);
  return Number.isNaN(Number(size)) ? size : `${size} ${unit}`;
}

export function healthFacts(
  { growth, vaccine, severity, nextDue }: Pick<Moment, 'growth' | 'vaccine' | 'severity' | 'nextDue'>,
  writeDay: (time: string) => string,
): string {
  return [
    growth?.weight && withUnit('kg', growth.weight),
    growth?.height && withUnit('cm', growth.height),
    growth?.head && `head ${withUnit('cm', growth.head)}`,
    vaccine && `💉 ${vaccine}`,
    severity && `⚠️ ${severity} severity`,
    nextDue && `📅 next: ${writeDay(nextDue)}`,
  ]
    .filter(Boolean)
    .join(' · ');
}
