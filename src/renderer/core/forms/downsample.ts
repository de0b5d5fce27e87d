/**
 * Recorded blocks of sound as one run of 16-bit samples at the rate that the recogniser takes, each read off the line
 * between its two neighbours.
 */
export function _downsampleInt16(
  blocks: readonly Float32Array[],
  sourceRate: number,
  targetRate = 16_000,
): Int16Array<ArrayBuffer> {
  const sound = new Float32Array(blocks.reduce((length, block) => length + block.length, 0));
  let at = 0;
  for (const block of blocks) {
    sound.set(block, at);
    at += block.length;
  }
  const ratio = sourceRate / targetRate;
  const samples = new Int16Array(Math.floor(sound.length / ratio));
  for (let i = 0; i < samples.length; i++) {
    const position = i * ratio;
    const before = Math.floor(position);
    const left = sound[before] ?? 0;
    const right = sound[before + 1] ?? left;
    const value = Math.round((left + (right - left) * (position - before)) * 32_768);
    samples[i] = Math.max(-32_768, Math.min(32_767, value));
  }
  return samples;
}
