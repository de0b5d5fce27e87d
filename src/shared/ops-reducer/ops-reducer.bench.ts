import { applyOp } from './index';

// A sync pass after a long absence: does an op cost more the more there is?

const MOMENTS = 20_000;
const OPS = 100_000;
const PART = 10_000;
const ROUNDS = 7;
const NOW = Date.UTC(2026, 4, 20);

export default async function bench(): Promise<{ name: string; value: string }[]> {
  const rounds = Array.from({ length: ROUNDS + 1 }, round).slice(1);
  const first = median(rounds.map((times) => times[0]!));
  const last = median(rounds.map((times) => times.at(-1)!));
  const all = median(rounds.map((times) => times.reduce((sum, time) => sum + time, 0)));
  return [
    { name: `fold ${OPS} ops into ${MOMENTS} moments`, value: `${all.toFixed(0)} ms` },
    { name: `the first ${PART} of them`, value: `${first.toFixed(1)} ms` },
    { name: `the last ${PART} of them`, value: `${last.toFixed(1)} ms (${(last / first).toFixed(2)} times)` },
  ];
}

/** Milliseconds for each part of the ops. */
function round(): number[] {
  const state = family();
  const times: number[] = [];
  for (let from = 0; from < OPS; from += PART) {
    const ops = Array.from({ length: PART }, (_, at) => opNumber(from + at));
    const start = performance.now();
    for (const op of ops) applyOp(state, op, { now: () => NOW });
    times.push(performance.now() - start);
  }
  return times;
}

/** A family of some years: what is remembered of deleted moments is at its bound. */
function family() {
  return {
    events: Array.from({ length: MOMENTS }, (_, at) => ({
      id: `m${at}`,
      ts: '2025-01-01T10:00:00Z',
      type: 'photo',
      text: `Caption ${at}`,
      photo: `archive/photos/2025/${at}.jpg`,
    })),
    config: { deletedMoments: Object.fromEntries(Array.from({ length: 400 }, (_, at) => [`d${at}`, at])) },
  };
}

function opNumber(at: number): object {
  const gone = `m${at / 20}`;
  const held = `m${OPS / 20 + ((at * 7919) % (MOMENTS - OPS / 20))}`;
  const list = { kind: 'list-op', op: 'item', _role: 'coparent' };
  switch (at % 20) {
    case 0:
      return { kind: 'event-del', eventId: gone, _role: 'admin' };
    case 1:
    case 2:
      return { kind: 'event-cap', eventId: held, text: `Better caption ${at}` };
    case 3:
      return { kind: 'photo-edit', eventId: held, photo: 1, editedAt: at };
    case 4:
      return { kind: 'event-folder', eventId: held, folderId: 'f1' };
    case 5:
    case 6:
      return { kind: 'calendar', id: `e${at % 3000}`, title: `Event ${at}`, updatedAt: at };
    case 7:
    case 8:
      return { ...list, domain: 'shopping', item: { id: `i${at % 2000}`, text: 'Milk', updatedAt: at } };
    case 9:
      return { kind: 'email-triage-op', relayId: `r${at}`, act: 'read', who: 'admin', ts: at };
    case 10:
    case 11:
    case 12:
    case 13:
      return { id: `n${at}`, ts: '2026-05-20T10:00:00Z', text: `New ${at}`, photo: 1, _role: 'coparent' };
    default:
      // Delivered before.
      return { id: held, text: `Caption ${at}`, photo: 1, _role: 'coparent' };
  }
}

function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[values.length >> 1]!;
}
