// Speaking into a text field: the first press of its microphone button records, the second writes the words behind what
// the field holds. The host recognises them on this computer; no sound leaves it.

import { $, toast } from '../core/basics';
import type {} from '../core/kinhaven';
import { KH_WIN, state } from '../core/state';
import { _downsampleInt16 } from './downsample';

const BLOCK = 4096;

interface Recognition {
  warm(): Promise<{ ok: boolean }>;
  transcribe(samples: Int16Array): Promise<{ ok: boolean; text?: string; error?: string }>;
  onStatus(callback: (status: { message?: string }) => void): void;
}

interface Recording {
  microphone: MediaStream;
  context: AudioContext;
  source: MediaStreamAudioSourceNode;
  processor: ScriptProcessorNode;
  blocks: Float32Array[];
  fieldId: string;
  buttonId: string;
}

let _rec: Recording | null = null;
let asking = false;
let _asrReady = false;
let told = false;

export function canDictate(): boolean {
  return !!recognition().transcribe;
}

/** Loads the recogniser ahead of its first use, and says what takes so long. */
export function warmVoice(): void {
  const { onStatus, warm } = recognition();
  if (!told)
    onStatus?.(({ message }) => {
      if (message && state.view === 'timeline') toast(message);
    });
  told = true;
  warm?.()
    .then(({ ok }) => (_asrReady ||= ok))
    .catch(() => undefined);
}

export async function dictate(fieldId: string, buttonId: string): Promise<void> {
  if (_rec) return stopDictation();
  if (asking) return;
  asking = true;
  const microphone = await navigator.mediaDevices
    .getUserMedia({ audio: true })
    .catch((error: unknown) => toast(whyNot(error)));
  asking = false;
  if (!microphone) return;
  _rec = record(microphone, fieldId, buttonId);
  light(buttonId, true);
  toast('🎙 Listening... tap the mic again to stop');
}

export async function stopDictation(): Promise<void> {
  const recording = endRecording();
  if (!recording) return;
  const { blocks, context, fieldId, buttonId } = recording;
  const samples = _downsampleInt16(blocks, context.sampleRate);
  if (!samples.length) {
    light(buttonId, false);
    toast("Didn't catch any audio");
    return;
  }
  toast(_asrReady ? 'Transcribing...' : 'Preparing voice (one-time)...');
  const field = $<HTMLTextAreaElement | HTMLInputElement>(fieldId);
  const answer = await recognition()
    .transcribe?.(samples)
    .catch((error: unknown) => ({ ok: false, text: '', error: String(error) }));
  light(buttonId, false);
  if (!answer?.ok) {
    toast(`Couldn't transcribe: ${answer?.error ?? ''}`);
    return;
  }
  _asrReady = true;
  if (!answer.text) {
    toast("Didn't catch that — try again");
    return;
  }
  if (!field) return;
  // Behind what the field holds by now: recognising may take a while, and typing goes on.
  field.value = `${field.value.trim()} ${answer.text}`.trim();
  field.focus();
}

function whyNot(error: unknown): string {
  if (error instanceof DOMException && error.name === 'NotFoundError')
    return 'This computer has no microphone';
  const where = KH_WIN ? 'Settings → Privacy & security → Microphone' : 'System Settings';
  return `Microphone permission was blocked — allow it in ${where}`;
}

function record(microphone: MediaStream, fieldId: string, buttonId: string): Recording {
  const context = new AudioContext();
  const source = context.createMediaStreamSource(microphone);
  const processor = context.createScriptProcessor(BLOCK, 1, 1);
  const blocks: Float32Array[] = [];
  processor.onaudioprocess = ({ inputBuffer }) => {
    // Whoever closed the dialog is no longer speaking to it, and no button is left that would end the recording.
    if (!isInSight(fieldId)) endRecording();
    else blocks.push(new Float32Array(inputBuffer.getChannelData(0)));
  };
  source.connect(processor);
  processor.connect(context.destination);
  return { microphone, context, source, processor, blocks, fieldId, buttonId };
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

function isInSight(fieldId: string): boolean {
  return !!$(fieldId)?.getClientRects().length;
}

function light(buttonId: string, on: boolean): void {
  const button = $(buttonId);
  button?.classList.toggle('on', on);
  button?.setAttribute('aria-pressed', String(on));
}

function recognition(): Partial<Recognition> {
  return kinhaven.asr as Partial<Recognition>;
}
