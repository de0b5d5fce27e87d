// The family's moments, doses and drawings as a search finds them. There may be tens of thousands, and each letter that is
// typed looks at all of them: a record is made once and kept for as long as its moment says the same.

import { getTodayStr } from '../../shared/days';
import type { Moment } from '../../shared/document';
import { isOfHealth } from '../../shared/moment-words';
import { toDate } from '../core/dates';
import { state } from '../core/state';
import { whoseMoment } from '../health/people';
import { _hkind } from '../health/kinds';
import { _healthExtraSummary, doseGiven } from '../health/records';
import { typeLabel, whenOf, wordsOf } from '../moments/moment';
import { _sStr, hayOf, type SearchKind, type SearchRecord, type Target } from './records';

const known = new WeakMap<Moment, Found>();
/** The words for a time, such as "yesterday", hold for a day. */
let today = '';

export function momentRecords(moments: readonly Moment[] = state.events): SearchRecord[] {
  today = getTodayStr();
  // Health has names of its own for who has left the family.
  const [health, others] = [new Map<string, string>(), new Map<string, string>()];
  const nameOf = (moment: Moment): string => {
    const names = isOfHealth(moment) ? health : others;
    const id = moment.kidId ?? '';
    let name = names.get(id);
    if (name === undefined) names.set(id, (name = whoseMoment(moment)));
    return name;
  };
  return moments.map((moment) => {
    const who = nameOf(moment);
    let record = known.get(moment);
    if (!record?.says(moment, who)) known.set(moment, (record = recordOf(moment, who)));
    return record;
  });
}

function recordOf(moment: Moment, who: string): Found {
  if (moment.type === 'medicine') return new Dose(moment, who);
  return moment.type === 'drawing' ? new Drawing(moment, who) : new Captured(moment, who);
}

abstract class Found implements SearchRecord {
  abstract readonly kind: SearchKind;
  abstract readonly icon: string;
  abstract readonly hay: string;
  abstract readonly title: string;
  said?: string;
  readonly snippet: string = '';
  readonly ts: number;
  protected readonly words: string;
  protected readonly facts: string;
  readonly #was: Pick<Moment, 'text' | 'type' | 'title' | 'ts' | 'med'>;
  #subtitle = '';
  #day = '';

  constructor(
    protected readonly moment: Moment,
    protected readonly who: string,
  ) {
    const { text, type, title, ts, med } = moment;
    this.#was = { text, type, title, ts, med: med && { ...med } } as typeof moment;
    this.words = wordsOf(moment);
    this.facts = factsOf(moment);
    this.ts = (ts && toDate(ts).getTime()) || 0;
  }

  /** Whether the moment still says what this record was made of. */
  says(moment: Moment, who: string): boolean {
    const { text, type, title, ts, med } = moment;
    const was = this.#was;
    return (
      was.text === text &&
      was.type === type &&
      was.title === title &&
      was.ts === ts &&
      was.med?.name === med?.name &&
      was.med?.dose === med?.dose &&
      this.who === who &&
      this.facts === factsOf(moment)
    );
  }

  get subtitle(): string {
    if (this.#day !== today) {
      this.#day = today;
      this.#subtitle = [...this.about(), whenOf(this.moment)].filter(Boolean).join(' · ');
    }
    return this.#subtitle;
  }

  abstract get nav(): Target;
  /** What the second line says before the time. */
  protected abstract about(): string[];
}

class Captured extends Found {
  readonly kind = 'moment';
  readonly title: string;
  readonly hay: string;
  override readonly snippet: string;

  constructor(moment: Moment, who: string) {
    super(moment, who);
    const label = typeLabel(moment.type);
    // Health records have a title beside their notes: "Cashews".
    const name = (moment.type === 'health-record' && moment.title) || '';
    this.title = name || this.words || `${label} — ${who}`;
    this.snippet = _sStr(this.facts, name && this.words);
    const alsoCalled = this.facts && ALSO_CALLED[moment.hkind ?? ''];
    this.hay = hayOf(name, this.words, who, label, moment.type, this.facts, alsoCalled);
  }
  get icon(): string {
    const { photo, video, _video, _videoRef, _videoPending } = this.moment;
    if (photo) return '🖼️';
    return video || _video || _videoRef || _videoPending ? '🎬' : '🕰️';
  }
  get nav(): Target {
    return { view: 'timeline', id: this.moment.id };
  }
  protected about(): string[] {
    return [this.who, typeLabel(this.moment.type)];
  }
}

/** What parents look for, and what is called otherwise in a health record. */
const ALSO_CALLED: Readonly<Record<string, string>> = {
  immunisation: 'vaccines vaccinations immunizations',
  growth: 'weights heights',
  allergy: 'allergies',
};

/** What a health record says in fields of its own: "Immunisation 💉 MMR". */
function factsOf(moment: Moment): string {
  if (moment.type !== 'health-record') return '';
  return _sStr(_hkind(moment.hkind).label, _healthExtraSummary(moment));
}

class Drawing extends Found {
  readonly kind = 'gallery';
  readonly icon = '🎨';
  readonly title = this.words || `${this.who}'s artwork`;
  readonly hay = hayOf(this.words, this.who, 'drawing artwork gallery');
  get nav(): Target {
    return { view: 'gallery', id: this.moment.id };
  }
  protected about(): string[] {
    return [this.who];
  }
}

class Dose extends Found {
  readonly kind = 'health';
  readonly icon = '💊';
  readonly title: string;
  readonly hay: string;
  override readonly snippet = this.words;

  constructor(moment: Moment, who: string) {
    super(moment, who);
    const { name = '', dose = '' } = doseGiven(moment) ?? {};
    this.title = `${name || 'Medicine'}${dose && ` · ${dose}`} — ${who}`;
    this.hay = hayOf(name, dose, who, 'medicine dose', this.words);
  }
  get nav(): Target {
    return { view: 'health', id: this.moment.id };
  }
  protected about(): string[] {
    return [];
  }
}
