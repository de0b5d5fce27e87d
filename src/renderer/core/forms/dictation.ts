// Speaking into a text field: the first press of its microphone button records, the second writes the words behind what
// the field holds. The host recognises them on this computer; no sound leaves it.

import { $, toast } from '../basics';
import { _downsampleInt16 } from './downsample';
import { KH_WIN, state } from '../state';

const BLOCK = 4096;
/** How long the save of a field waits for words. The first ones may need a voice model that is still being fetched. */
const PATIENCE = 20_000;
/** How long a press waits to hear that there is no voice model. One that is still loading answers later. */
const REFUSAL = 400;

interface Recording {
  microphone: MediaStream;
  context: AudioContext;
  source: MediaStreamAudioSourceNode;
  processor: ScriptProcessorNode;
  blocks: Float32Array[];
  field: HTMLTextAreaElement | HTMLInputElement;
  button: HTMLElement | null;
}

let _rec: Recording | null = null;
let asking = false;
let _asrReady = false;
let told = false;
/** Words on their way into a field; whether they got there. */
let writing: Promise<boolean> | null = null;

/** Loads the recogniser ahead of its first use, and says what takes so long. */
export function warmVoice(): void {
  if (!told)
    kinhaven.asr.onStatus(({ message }) => {
      if (state.view === 'timeline') toast(message);
    });
  told = true;
  kinhaven.asr
    .warm()
    .then(({ ok }) => (_asrReady ||= ok))
    .catch(() => undefined);
}

export async function dictate(fieldId: string, buttonId: string): Promise<void> {
  const field = $<Recording['field']>(fieldId);
  if (_rec) return stopDictation();
  if (asking || !field) return;
  asking = true;
  const refusal = _asrReady ? null : await Promise.race([whyNoVoice(), wait(REFUSAL)]);
  if (refusal) {
    asking = false;
    return toast(refusal);
  }
  const microphone = await navigator.mediaDevices
    .getUserMedia({ audio: true })
    .catch((error: unknown) => toast(whyNot(error)));
  asking = false;
  if (!microphone) return;
  _rec = record(microphone, field, $(buttonId));
  light(_rec, true);
  toast('🎙 Listening... tap the mic again to stop');
}

export async function stopDictation(): Promise<void> {
  const recording = endRecording();
  if (!recording) return;
  const words = writeDown(recording);
  writing = words;
  await words;
  if (writing === words) writing = null;
}

/**
 * For whoever is about to save a field: ends a recording and waits until its words stand there. False when they were
 * lost, which the parent has been told; the next save goes ahead without them.
 */
export async function wordsWritten(): Promise<boolean> {
  void stopDictation();
  if (!writing) return true;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const enough = new Promise<boolean>((resolve) => (timer = setTimeout(resolve, PATIENCE, true)));
  const isWritten = await Promise.race([writing, enough]);
  clearTimeout(timer);
  return isWritten;
}

async function writeDown(recording: Recording): Promise<boolean> {
  const { blocks, context, field } = recording;
  const samples = _downsampleInt16(blocks, context.sampleRate);
  if (!samples.length) {
    light(recording, false);
    toast("Didn't catch any audio");
    return false;
  }
  toast(_asrReady ? 'Transcribing...' : 'Preparing voice (one-time)...');
  const answer = await kinhaven.asr
    .transcribe(samples)
    .catch((error: unknown) => ({ ok: false as const, error: String(error) }));
  light(recording, false);
  if (!answer.ok) {
    toast(`Couldn't transcribe: ${answer.error ?? ''}`);
    return false;
  }
  _asrReady = true;
  if (!answer.text) {
    toast("Didn't catch that — try again");
    return false;
  }
  // Behind what the field holds by now: recognising may take a while, and typing goes on.
  field.value = `${field.value.trim()} ${answer.text}`.trim();
  field.focus();
  return true;
}

/** Nobody should speak a whole story first, and then hear that it can't be written down. */
async function whyNoVoice(): Promise<string | null> {
  const answer = await kinhaven.asr.warm().catch(() => null);
  if (answer?.ok) _asrReady = true;
  return answer && !answer.ok ? (answer.error ?? null) : null;
}

function wait(milliseconds: number): Promise<null> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds, null));
}

function whyNot(error: unknown): string {
  if (error instanceof DOMException && error.name === 'NotFoundError')
    return 'This computer has no microphone';
  const where = KH_WIN ? 'Settings → Privacy & security → Microphone' : 'System Settings';
  return `Microphone permission was blocked — allow it in ${where}`;
}

function record(microphone: MediaStream, field: Recording['field'], button: Recording['button']): Recording {
  const context = new AudioContext();
  const source = context.createMediaStreamSource(microphone);
  const processor = context.createScriptProcessor(BLOCK, 1, 1);
  const blocks: Float32Array[] = [];
  processor.onaudioprocess = ({ inputBuffer }) => {
    // Whoever closed the dialog is no longer speaking to it, and no button is left that would end the recording.
    if (field.getClientRects().length) blocks.push(new Float32Array(inputBuffer.getChannelData(0)));
    else endRecording();
  };
  source.connect(processor);
  processor.connect(context.destination);
  return { microphone, context, source, processor, blocks, field, button };
}

function endRecording(): Recording | null {
  const recording = _rec;
  _rec = null;
  if (!recording) return null;
  const { source, processor, microphone, context } = recording;
  processor.onaudioprocess = null;
  source.disconnect();
  processor.disconnect();
  for (const track of microphone.getTracks()) track.stop();
  context.close().catch(() => undefined);
  return recording;
}

function light({ button }: Recording, on: boolean): void {
  button?.classList.toggle('on', on);
  button?.setAttribute('aria-pressed', String(on));
}
