// Turns speech into text with a model that runs on this computer. The library under it can crash and takes its time, so
// it has a process of its own.

import { createRequire } from 'node:module';
import { startProcess, type OwnProcess, type Work } from '../documents/own-process';
import type { VoiceModel } from './model';

/** Takes 16,000 samples a second, from -1 to 1: at least 160 of them, and 30 s at most. */
export type Recogniser = OwnProcess<Float32Array, string>;

export function startRecogniser(model: VoiceModel): Recogniser {
  const runtime = createRequire(import.meta.url).resolve('sherpa-onnx-node');
  return startProcess(
    recognise,
    { runtime, ...model },
    { time: 120_000, broken: 'Dictation broke off. Try again.' },
  );
}

interface Runtime {
  OfflineRecognizer: new (options: object) => {
    createStream(): { acceptWaveform(sound: { samples: Float32Array; sampleRate: number }): void };
    decode(stream: object): void;
    getResult(stream: object): { text: string };
  };
}

const recognise: Work<VoiceModel & { runtime: string }, Float32Array, string> = (load, setup) => {
  const { encoder, decoder, tokens } = setup;
  const { OfflineRecognizer } = load(setup.runtime) as Runtime;
  const recogniser = new OfflineRecognizer({
    featConfig: { sampleRate: 16_000, featureDim: 80 },
    modelConfig: {
      whisper: { encoder, decoder, language: 'en', task: 'transcribe' },
      tokens,
      numThreads: 2,
      provider: 'cpu',
    },
  });
  return (samples) => {
    const stream = recogniser.createStream();
    stream.acceptWaveform({ samples, sampleRate: 16_000 });
    recogniser.decode(stream);
    return recogniser.getResult(stream).text;
  };
};
