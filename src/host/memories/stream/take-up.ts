// What a pass finds at its start: parts whose links a quit has forgotten, memories that lie on the disk and only wait to be
// sent, and what was drawn over them.

import { mkdirSync } from 'node:fs';
import { _srMapOf } from '../tools/live-state';
import { isStreamPart, type SnapItem, type StreamPart } from '../tools/records';
import { _srOrd } from '../tools/room';
import { _srGB } from '../tools/words';
import type { Pass } from './pass-state';
import { _srSpoolScan, type SpoolScan } from './spool-scan';

export async function takeUp(pass: Pass): Promise<void> {
  const { passing, run, buffer, items, queue, overlays, tails } = pass;
  forgetLostLinks(pass);
  const folder = passing.spoolDir(run.runId);
  mkdirSync(folder, { recursive: true });
  const scan = await _srSpoolScan(passing, run, folder);
  buffer.bytes = scan.bytes;
  sayKept(pass, scan);
  for (const [i, { path }] of scan.kept) items.spooled.set(i, path);

  const lacking = run.items.filter(({ i, st }) => st === 'queued' && !scan.kept.has(i));
  for (const pt of new Set(lacking.map((item) => item.pt)))
    if (run.parts[pt]?.st === 'done') needsClick(pass, pt, 'restarted');

  tails.keepTails();
  overlays.restore();
  const kept = run.items.filter(({ i, st }) => st === 'queued' && scan.kept.has(i));
  for (const item of kept.toSorted(byPlace(pass))) {
    queue.push({ kind: 'main', item, ...scan.kept.get(item.i)! });
    overlays.followMain(item);
  }
  overlays.settleHeld();
}

/** Links are never written down. */
function forgetLostLinks(pass: Pass): void {
  const { passing, run } = pass;
  const links = _srMapOf(passing._srUrls, run.runId, () => new Map<number, string>());
  for (const { pt, st } of run.parts.filter(isStreamPart)) {
    if (links.has(pt)) continue;
    if (st === 'streaming') needsClick(pass, pt, 'restarted');
    if (st === 'queued') needsClick(pass, pt, 'link-lost');
  }
}

function needsClick({ passing, run }: Pass, pt: number, reason: string): void {
  passing._srWrite(run, { pt, pp: { st: 'needs-click', reason } });
}

function sayKept({ passing }: Pass, { reused, adopted, bytes, wiped, wipedBytes }: SpoolScan): void {
  if (reused + adopted + wiped === 0) return;
  passing._srLog(
    `spool: ${reused + adopted} memories kept on this Mac (${_srGB(bytes)}; ${adopted} adopted by size + CRC) — ` +
      `sent from here, not downloaded again; ${wiped} file(s) wiped (${_srGB(wipedBytes)})`,
  );
}

/** In the order of the export. */
function byPlace({ run }: Pass): (a: SnapItem, b: SnapItem) => number {
  const part = ({ pt }: SnapItem) => _srOrd(run.parts[pt] as StreamPart);
  return (a, b) => {
    const [first, second] = [part(a), part(b)];
    return (first === second ? 0 : first - second) || (a.off ?? 0) - (b.off ?? 0) || a.i - b.i;
  };
}
