// Recorded speech in the form and the lengths that the recogniser takes.

export const SAMPLE_RATE = 16_000;

/** The recogniser drops what follows after 30 s, its own margin at the end counted in. */
const PIECE_MAX = 28 * SAMPLE_RATE;
/** Where a pause is looked for: the last stretch of a piece. */
const SEARCHED = 10 * SAMPLE_RATE;
const PAUSE = 0.3 * SAMPLE_RATE;
/** Fewer than 160 samples crash the recogniser. */
const PIECE_MIN = 0.1 * SAMPLE_RATE;

/** From 16-bit little-endian samples; an odd byte at the end belongs to none. */
export function samplesOf(pcm16: Uint8Array): Float32Array {
  const bytes = new DataView(pcm16.buffer, pcm16.byteOffset, pcm16.byteLength);
  return Float32Array.from({ length: pcm16.length >> 1 }, (_, i) => bytes.getInt16(i * 2, true) / 32_768);
}

/** Long dictation is cut in its pauses, so that no word is torn apart. */
export function piecesOf(samples: Float32Array): Float32Array[] {
  const pieces: Float32Array[] = [];
  let at = 0;
  while (samples.length - at > PIECE_MAX) {
    const cut = quietest(samples, at + PIECE_MAX - SEARCHED, at + PIECE_MAX);
    pieces.push(samples.subarray(at, cut));
    at = cut;
  }
  const last = new Float32Array(Math.max(samples.length - at, PIECE_MIN));
  last.set(samples.subarray(at));
  return [...pieces, last];
}

/** The middle of the quietest moment between two places, the last of several alike. */
function quietest(samples: Float32Array, from: number, to: number): number {
  let best = { at: to, loudness: Infinity };
  for (let at = from; at + PAUSE <= to; at += PAUSE) {
    let loudness = 0;
    for (let i = at; i < at + PAUSE; i++) loudness += Math.abs(samples[i]!);
    if (loudness <= best.loudness) best = { at: at + PAUSE / 2, loudness };
  }
  return best.at;
}
