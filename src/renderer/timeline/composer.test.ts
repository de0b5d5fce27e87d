// @vitest-environment happy-dom
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { dictate } from '../core/forms/dictation';
import { _downsampleInt16 } from '../core/forms/downsample';
import { fakeBridge, type Answers } from '../core/fake-bridge';
import { provide } from '../core/hooks';
import { state } from '../core/state';
import {
  compAddPhoto,
  compAddVideo,
  compEditPhoto,
  openComposer,
  saveMoment,
  setCompKid,
  setCompType,
  toggleCompTag,
} from './composer';

const taken = Date.parse('2019-05-06T07:08:09Z');
let picked: string[];
let disk: boolean;
let recognise: (text: string) => void;
let voice: ReturnType<NonNullable<Answers['asr:warm']>>;
provide({ openPhotoEditor: async () => ({ dataUrl: 'data:image/jpeg;base64,AA' }) });

beforeEach(() => {
  document.body.innerHTML = '<i id="toast"></i>';
  disk = true;
  // It is still loading.
  voice = new Promise(() => undefined);
  const imported = () => picked.map((name) => ({ path: `/archive/${name}`, name, takenAt: taken }));
  fakeBridge({
    'storage:set': () => disk,
    'photos:pick-and-import': () => ({ ok: true, photos: imported(), errors: [] }),
    'photos:save-data-url': () => ({ ok: true, path: '/archive/edited.jpg' }),
    'videos:pick-and-import': () => ({
      ok: true,
      videos: imported().map((video) => ({ ...video, poster: null, kind: 'video' })),
      errors: [],
    }),
    'asr:warm': () => voice,
    'asr:transcribe': () =>
      new Promise((answer) => (recognise = (text) => answer({ ok: true as const, text }))),
    'image:data-url': () => ({ ok: true, dataUrl: 'data:image/jpeg;base64,BB' }),
  });
  Object.assign(state, {
    config: {},
    view: 'settings',
    events: [],
    family: [{ id: 'ava', name: 'Ava' }, { id: 'theo' }],
    people: [{ id: 'nana', name: 'Nana' }],
  });
  openComposer();
});

const toast = (): string | null | undefined => document.getElementById('toast')?.textContent;
const isOpen = (): boolean => !!document.getElementById('compText');

function say(text: string): void {
  (document.getElementById('compText') as HTMLTextAreaElement).value = text;
}

test('each photo of a pick becomes a moment, dated when it was taken', async () => {
  picked = ['a.jpg', 'b.jpg'];
  await compAddPhoto();
  say(' By the sea ');
  setCompKid('theo');
  setCompType('milestone');
  toggleCompTag('nana');
  await Promise.all([saveMoment(), saveMoment()]);
  const moment = {
    kidId: 'theo',
    text: 'By the sea',
    type: 'milestone',
    tags: ['nana'],
    folderId: null,
    ts: new Date(taken).toISOString(),
  };
  expect(state.events).toEqual(
    picked.map((name) => expect.objectContaining({ ...moment, photo: `/archive/${name}` })),
  );
  expect(state.events[0]).not.toHaveProperty('folderOnly');
  expect([isOpen(), toast()]).toEqual([false, 'Filed to the archive ✓']);
});

test('a health record tells that nobody else sees it yet', async () => {
  setCompType('health-record');
  say('Cashews: hives');
  await saveMoment();
  expect([state.events[0]?.scope, toast()]).toEqual([
    'private',
    "Filed to Ava's archive ✓ — 🔒 private to you",
  ]);
});

test('a new pick replaces what was staged, and an edited photo keeps its date', async () => {
  picked = ['clip.mp4'];
  await compAddVideo();
  picked = ['a.jpg', 'b.jpg'];
  await compAddPhoto();
  picked = ['c.jpg'];
  await compAddPhoto();
  await compEditPhoto();
  await saveMoment();
  expect(state.events).toEqual([
    expect.objectContaining({
      type: 'moment',
      photo: '/archive/edited.jpg',
      ts: new Date(taken).toISOString(),
    }),
  ]);
  expect(toast()).toBe("Filed to Ava's archive ✓");

  openComposer('f1');
  setCompType('quote');
  await compAddPhoto();
  picked = ['clip.mp4'];
  await compAddVideo();
  await saveMoment();
  expect(state.events.slice(1)).toEqual([
    expect.objectContaining({ type: 'video', video: '/archive/clip.mp4', poster: null, folderId: 'f1' }),
  ]);
  expect(state.events[1]).not.toHaveProperty('photo');
});

test('nothing is saved of nothing, and nothing is called saved that the disk refused', async () => {
  picked = [];
  await compAddPhoto();
  expect(toast()).toBe("Those didn't look like photos or videos");
  await saveMoment();
  expect([state.events, isOpen(), toast()]).toEqual([
    [],
    true,
    'Tell me what happened, or add a photo or video',
  ]);
  say('Words alone');
  disk = false;
  await saveMoment();
  expect(state.events).toEqual([
    expect.objectContaining({ text: 'Words alone', photo: null, type: 'moment' }),
  ]);
  expect(toast()).toContain('Couldn’t write to this computer’s disk');
  openComposer();
  say('One');
  const saving = saveMoment();
  await expect.poll(() => state.events.length).toBe(2);
  openComposer();
  await saving;
  expect(isOpen()).toBe(true);
});

test('a video that is still being copied gets into the moment, or the parent hears why it can’t', async () => {
  let isCopied = (): void => undefined;
  const copied = new Promise<void>((resolve) => (isCopied = resolve));
  const videos = [
    { path: '/archive/big.mp4', name: 'big.mp4', poster: null, takenAt: taken, kind: 'video' as const },
  ];
  fakeBridge({
    'storage:set': () => true,
    'videos:pick-and-import': () => copied.then(() => ({ ok: true, videos, errors: [] })),
    'photos:pick-and-import': () => ({ ok: false, error: 'The disk is full.' }),
  });
  say('Her first lap');
  const adding = compAddVideo();
  const saving = saveMoment();
  isCopied();
  await Promise.all([adding, saving]);
  expect(state.events).toEqual([
    expect.objectContaining({ text: 'Her first lap', video: '/archive/big.mp4' }),
  ]);

  openComposer();
  say('Her second lap');
  await Promise.all([compAddPhoto(), saveMoment()]);
  expect([state.events.length, isOpen(), toast()]).toEqual([1, true, 'The disk is full.']);
});

test('without a voice model nobody speaks in vain', async () => {
  const asked = vi.fn();
  Object.assign(navigator, { mediaDevices: { getUserMedia: asked } });
  voice = { ok: false, error: 'This copy of Kinhaven comes without a voice model.' };
  await dictate('compText', 'compTextMic');
  expect([toast(), asked.mock.calls]).toEqual(['This copy of Kinhaven comes without a voice model.', []]);
});

test('what is said last still gets into the moment that is being saved', async () => {
  const sound = fakeMicrophone();
  say('By the sea.');
  await dictate('compText', 'compTextMic');
  sound.processor.onaudioprocess?.({ inputBuffer: { getChannelData: () => new Float32Array(4096) } });
  const saving = saveMoment();
  await expect.poll(toast).toBe('Preparing voice (one-time)...');
  expect([state.events, isOpen()]).toEqual([[], true]);
  recognise('She ran right in.');
  await saving;
  expect(state.events).toEqual([expect.objectContaining({ text: 'By the sea. She ran right in.' })]);
});

function fakeMicrophone() {
  const node = { connect() {}, disconnect() {} };
  const processor: typeof node & { onaudioprocess?: (event: object) => void } = { ...node };
  class Context {
    sampleRate = 16_000;
    createMediaStreamSource = () => node;
    createScriptProcessor = () => processor;
    close = async () => undefined;
  }
  vi.stubGlobal('AudioContext', Context);
  Object.assign(navigator, { mediaDevices: { getUserMedia: async () => ({ getTracks: () => [] }) } });
  // This test's page has no layout.
  vi.spyOn(Element.prototype, 'getClientRects').mockReturnValue([1] as unknown as DOMRectList);
  onTestFinished(() => {
    vi.unstubAllGlobals();
    vi.restoreAllMocks();
  });
  return { processor };
}

test('sound reaches the recogniser at its own rate', () => {
  expect(_downsampleInt16([new Float32Array(40_000), new Float32Array(8_000)], 48_000)).toHaveLength(16_000);
  expect(_downsampleInt16([new Float32Array(2)], 48_000)).toHaveLength(0);
  const ramp = [new Float32Array([0, 0.5]), new Float32Array([1, -1, -2])];
  expect([..._downsampleInt16(ramp, 24_000)]).toEqual([0, 24_576, -32_768]);
  expect([..._downsampleInt16(ramp, 8_000)].slice(0, 3)).toEqual([0, 8_192, 16_384]);
});

test('an archive computer promises the phones no photo of a folder that they don’t see', () => {
  state.config = {
    archiveMachine: true,
    folders: [{ id: 'ours' }, { id: 'hers' }],
    folderVisibility: { hers: { visibility: 'custom' } },
  };
  const says = (folderId: string) => {
    openComposer(folderId);
    return [...document.querySelectorAll('.composer')].at(-1)!.textContent.includes('goes to your phones');
  };
  expect([says('ours'), says('hers')]).toEqual([true, false]);
});
