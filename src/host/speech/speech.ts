// Dictation: what a parent says becomes the text of a caption. The sound never leaves this computer.

import { join } from 'node:path';
import type { asr } from '../../shared/bridge/asr';
import type { Handlers } from '../../shared/bridge/table';
import { attempt } from '../core/failures';
import type { Host } from '../core/host';
import { fetchModel, type VoiceModel } from './model';
import { startRecogniser, type Recogniser } from './recogniser';
import { piecesOf, samplesOf } from './samples';

export function speechChannels(
  { dataDir, settings, emit }: Pick<Host, 'dataDir' | 'settings' | 'emit'>,
  start: (model: VoiceModel) => Recogniser = startRecogniser,
): Handlers<typeof asr> {
  /** One for the whole run, and one load for all who wait for it. */
  let loaded: Promise<Recogniser> | null = null;

  function _getAsr(status: (message: string) => void): Promise<Recogniser> {
    loaded ??= load(status).catch((error: unknown) => {
      loaded = null;
      throw error;
    });
    return loaded;
  }

  async function load(status: (message: string) => void): Promise<Recogniser> {
    if (!settings.speechModel.encoder.url)
      throw new Error('This copy of Kinhaven comes without a voice model, so it can’t take dictation.');
    status('downloading voice model (one-time)…');
    const recogniser = start(await fetchModel(settings, join(dataDir, 'models')));
    try {
      // Its answer to silence says that it is ready.
      await recogniser.ask(piecesOf(new Float32Array())[0]!);
      return recogniser;
    } catch (error) {
      recogniser.end();
      throw error;
    }
  }

  const tell = (message: string) => emit('asr:status', { message });

  return {
    'asr:warm': () =>
      attempt(async () => {
        await _getAsr(tell);
        return { ready: true as const };
      }),

    'asr:transcribe': ({ pcm16 }) =>
      attempt(async () => {
        const pieces = piecesOf(samplesOf(pcm16));
        const ours = _getAsr(tell);
        const recogniser = await ours;
        try {
          const texts: string[] = [];
          for (const piece of pieces) texts.push((await recogniser.ask(piece)).trim());
          return { text: texts.filter(Boolean).join(' ') };
        } catch (error) {
          // The next dictation starts a new one, unless another that failed with this one has done so already.
          recogniser.end();
          if (loaded === ours) loaded = null;
          throw error;
        }
      }),
  };
}
