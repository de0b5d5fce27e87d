import type { Result } from '../result';
import { area, event, request } from './table';

export interface AsrArea {
  /** Loads the voice model ahead of its first use. */
  warm(): Promise<Result<{ ready: true }>>;
  /** Speech to text: one channel, 16,000 samples a second. */
  transcribe(samples: Int16Array): Promise<Result<{ text: string }>>;
  /** What the app does while the voice model loads. */
  onStatus(callback: (status: { message: string }) => void): void;
}

export const asr = area<AsrArea>()({
  warm: request('asr:warm'),
  transcribe: request('asr:transcribe', (samples: Int16Array) => [
    { pcm16: new Uint8Array(samples.buffer, samples.byteOffset, samples.byteLength) },
  ]),
  onStatus: event('asr:status'),
});
