// Where the time of a long pass goes, for the log. No name, link or word of a memory stands there.

import type { Engine } from '../tools/engine';
import type { SnapItem } from '../tools/records';
import type { JobTimings } from './timings';

export interface TimedJob {
  /** A memory, or an overlay that came after its memory had landed. */
  k: 'main' | 'ov';
  item: SnapItem;
  bytes: number;
}

const JOBS_TOGETHER = 25;

export type LogJob = (job: TimedJob, timings: JobTimings, total: number) => void;

/** Answers what writes a line for each job, and one for all of them now and then. `total`: how long it took in all. */
export function createJobLog({ _srLog, tuning, now }: Pick<Engine, '_srLog' | 'tuning' | 'now'>): LogJob {
  const none = { jobs: 0, wait: 0, ocr: 0, made: 0, up: 0, req: 0, bytes: 0, backoff: 0, from: 0 };
  let sum = { ...none };

  function logTogether(): void {
    const { jobs, wait, ocr, made, up, req, bytes, backoff, from } = sum;
    const average = (ms: number) => `${(ms / jobs / 1000).toFixed(1)} s`;
    const minutes = Math.max(1, now() - from) / 60_000;
    _srLog(
      `timings (last ${jobs} jobs, up to ${tuning.SNAP_UP_CONC} in flight): avg queue wait ${average(wait)} · ` +
        `hash+tiers made ${average(made)} · OCR ${average(ocr)} · uploading ${average(up)} · ` +
        `${(req / jobs).toFixed(1)} requests · backoff ${average(backoff)}; ` +
        `${(jobs / minutes).toFixed(1)} jobs/min, ${(bytes / minutes / 1e9).toFixed(2)} GB a minute`,
    );
    sum = { ...none };
  }

  return function _srTimed({ k, item, bytes }, timings, total) {
    const { wait = 0, inflight = 1, claim, hash, gen, ocr, tiers, req, backoff } = timings;
    const whole = (ms: number | undefined) => (ms === undefined ? undefined : Math.round(ms));
    const line = {
      k,
      i: item.i,
      kind: item.kind ?? null,
      bytes,
      wait: whole(wait),
      claim: whole(claim) || undefined,
      hash: whole(hash),
      gen: whole(gen),
      ocr: whole(ocr),
      tiers,
      req,
      backoff: whole(backoff) || undefined,
      total: whole(total),
      inflight,
      st: item.st,
    };
    _srLog(`item timings ${JSON.stringify(line)}`);

    if (sum.jobs === 0) sum.from = now();
    const landed = Object.values(tiers);
    sum.jobs++;
    sum.wait += wait;
    sum.ocr += ocr ?? 0;
    sum.made += (gen ?? 0) + (hash ?? 0);
    sum.up += landed.reduce((all, { ms }) => all + ms, 0);
    sum.req += req;
    sum.bytes += landed.reduce((all, tier) => all + tier.bytes, 0);
    sum.backoff += backoff;
    if (sum.jobs === JOBS_TOGETHER) logTogether();
  };
}
