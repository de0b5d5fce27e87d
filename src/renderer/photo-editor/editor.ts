// The photo editor: a dialog over the whole window that turns, cuts and adjusts one picture. It answers a new JPEG and
// never touches the disk; whoever opened it decides where the edit goes.

import { $, reasonOf, toast } from '../core/basics';
import { keepDialog, showDialog, type Dialog } from '../core/forms/dialogs';
import { chip } from '../core/forms/fields';
import { html, render, update } from '../core/markup';
import { _peBakeFromImg, cropped, put, readPicture, turned } from './canvas';
import { boxOf, cropOf, dragged, gripAt, type Box, type Grip } from './crop';
import {
  _PE_TOOLS,
  _peDefaults,
  _peUntouched,
  isSlider,
  TONES,
  type EditParams,
  type SliderTool,
  type Tool,
} from './params';
import { _peApplyPixels } from './pixels';

export interface Edited {
  dataUrl: string;
  params: EditParams;
}

interface Editor {
  img: HTMLImageElement;
  p: EditParams;
  tool: Tool['key'];
  resolve(result: Edited | null): void;
  /** The whole picture, turned and at the size of the preview. */
  base: CanvasRenderingContext2D | null;
  baseRot: number;
  /** The part of the base that shows, and the same after the edit. */
  source: ImageData | null;
  shown: ImageData | null;
  /** A repaint that waits for the next frame. */
  _raf: number;
}

/** As many pixels as can be painted anew while a slider moves. */
const PREVIEW = 1_200_000;

let _pe: Editor | null = null;
/** Which of its openings still waits for its picture. */
let reading: symbol | null = null;
let _peDrag: { grip: Grip; x: number; y: number; box: Box } | null = null;
let dialog: Dialog | null = null;

/**
 * Opens on a data URL, or the address or path of a stored picture, which it shows as soon as it is read. Null when it can't
 * be, and when the parent cancels or changes nothing.
 */
export async function openPhotoEditor(src: string, params?: EditParams): Promise<Edited | null> {
  _peClose(null);
  dialog ??= build();
  const opening = (reading = Symbol('opening'));
  dialog.card.setAttribute('aria-busy', 'true');
  showDialog('peOverlay');
  const img = await readPicture(src);
  if (reading !== opening) return null;
  if (!img) {
    _peClose(null);
    toast('Could not read that photo');
    return null;
  }
  reading = null;
  dialog.card.removeAttribute('aria-busy');
  return new Promise((resolve) => {
    const p = structuredClone(params ?? _peDefaults());
    _pe = { img, p, tool: 'bright', resolve, base: null, baseRot: -1, source: null, shown: null, _raf: 0 };
    _peRender();
  });
}

/** For pictures that have no original beside them: the next edit begins with this one. */
export async function _editPickedDataUrl(src: string): Promise<string | null> {
  if (!src) {
    toast('Add a photo first');
    return null;
  }
  return (await openPhotoEditor(src))?.dataUrl ?? null;
}

export function _peSetTool(key: string): void {
  const tool = _PE_TOOLS.find((each) => each.key === key);
  if (!_pe || !tool) return;
  if (tool.key === 'rotate') {
    _peRotate();
  } else if (tool.key === 'auto') {
    _pe.p.auto = !_pe.p.auto;
    // Automatic levels work from the photo's own tones.
    if (_pe.p.auto) for (const tone of TONES) _pe.p[tone] = 0;
    _peSchedule();
    drawControls();
  } else {
    _pe.tool = tool.key;
    _peRender();
  }
}

export function _peSlide(value: number): void {
  const tool = selected();
  if (!_pe || !isSlider(tool)) return;
  _pe.p[tool.key] = value;
  const number = $('peNumber');
  if (number) number.textContent = String(value);
  drawStrip();
  _peSchedule();
}

export function _peRotate(): void {
  if (!_pe) return;
  _pe.p.rot = (_pe.p.rot + 90) % 360;
  _pe.p.crop = null;
  _peRender();
}

export function _peResetAll(): void {
  if (!_pe) return;
  _pe.p = _peDefaults();
  _pe.base = null;
  _peRender();
}

export async function _peSave(): Promise<void> {
  const editor = _pe;
  if (!editor) return;
  const params = structuredClone(editor.p);
  if (_peUntouched(params)) return _peClose(null);
  const done = $<HTMLButtonElement>('peDone')!;
  done.disabled = true;
  done.textContent = 'Working…';
  try {
    // The words must be on the screen before the work keeps the page busy.
    await new Promise((resolve) => setTimeout(resolve, 30));
    if (_pe !== editor) return;
    _peClose({ dataUrl: _peBakeFromImg(editor.img, params), params });
  } catch (error) {
    toast(`Could not apply the edit — ${reasonOf(error)}`);
  } finally {
    done.disabled = false;
    done.textContent = '✓ Done';
  }
}

/** Every way out comes through here: Escape and Cancel answer null. */
export function _peClose(result: Edited | null): void {
  const editor = _pe;
  _pe = _peDrag = reading = null;
  dialog?.close();
  editor?.resolve(result);
}

function build(): Dialog {
  const built = keepDialog(
    'peOverlay',
    html`<header>
        <button class="button bare" data-do="closeDialog">✕ Cancel</button>
        <h2>Edit photo</h2>
        <button class="button gold" id="peDone" data-do="_peSave">✓ Done</button>
      </header>
      <div id="peMiddle">
        <p class="quiet" role="status">Opening the photo…</p>
        <div id="peStage">
          <canvas id="peCanvas" role="img" aria-label="The photo as it will be saved"></canvas>
          <div id="peCrop" tabindex="0" role="group" aria-label="${cropHelp}" hidden>
            <i></i><i></i><i></i><i></i>
          </div>
        </div>
      </div>
      <div id="peValue"></div>
      <div id="peTools" role="toolbar" aria-label="Tools"></div>`,
    {
      level: 450,
      className: 'photo-editor',
      // Escape is also pressed to end a crop.
      read: () => !!_pe && !_peUntouched(_pe.p),
      onClose: () => _peClose(null),
    },
  );
  const stage = $('peStage')!;
  stage.addEventListener('pointerdown', _pePD);
  stage.addEventListener('pointermove', _pePM);
  stage.addEventListener('pointerup', _pePU);
  stage.addEventListener('pointercancel', _pePU);
  stage.addEventListener('keydown', nudgeCrop);
  window.addEventListener('resize', _peSchedule);
  return built;
}

const cropHelp = 'What is kept. The arrow keys move it, with Shift they change its size.';

function _peRender(): void {
  if (!_pe) return;
  const { img, p } = _pe;
  if (!_pe.base || _pe.baseRot !== p.rot) {
    _pe.base = turned(img, p.rot, (width, height) => Math.sqrt(PREVIEW / (width * height)));
    _pe.baseRot = p.rot;
  }
  // A crop is chosen on the whole picture.
  _pe.source = cropped(_pe.base, _pe.tool === 'crop' ? null : p.crop);
  _pe.shown = new ImageData(_pe.source.width, _pe.source.height);
  drawControls();
  _pePaint();
}

/** At most one repaint a frame, however fast a slider moves. */
function _peSchedule(): void {
  if (!_pe || _pe._raf) return;
  const editor = _pe;
  editor._raf = requestAnimationFrame(() => {
    editor._raf = 0;
    if (_pe === editor) _pePaint();
  });
}

function _pePaint(): void {
  if (!_pe?.source || !_pe.shown) return;
  const { p, source, shown } = _pe;
  shown.data.set(source.data);
  _peApplyPixels(shown, p);
  put($<HTMLCanvasElement>('peCanvas')!, shown);
  fit(shown);
  placeCrop();
}

/** The stage takes as much of the window as the picture's shape allows. */
function fit({ width, height }: ImageData): void {
  const { clientWidth, clientHeight } = $('peMiddle')!;
  const scale = Math.min(Math.min(clientWidth - 4, 860) / width, Math.max(clientHeight - 4, 120) / height);
  const { style } = $('peStage')!;
  style.width = `${Math.max(1, Math.floor(width * scale))}px`;
  style.height = `${Math.max(1, Math.floor(height * scale))}px`;
}

function placeCrop(): void {
  const crop = $('peCrop')!;
  crop.hidden = _pe?.tool !== 'crop';
  const { x, y, w, h } = _pe?.p.crop ?? { x: 0, y: 0, w: 1, h: 1 };
  Object.assign(crop.style, {
    left: `${x * 100}%`,
    top: `${y * 100}%`,
    width: `${w * 100}%`,
    height: `${h * 100}%`,
  });
}

function drawControls(): void {
  drawStrip();
  const tool = selected();
  if (isSlider(tool)) render($('peValue'), slider(tool));
  else
    render(
      $('peValue'),
      html`<button class="button small" data-do="_peRotate">⟳ Rotate</button>
        <span class="quiet">Drag the corners — it applies when you pick another tool</span>`,
    );
}

function slider({ key, label, min, max }: SliderTool) {
  const value = _pe?.p[key] ?? 0;
  return html`<input
      id="peSlider"
      type="range"
      min="${min}"
      max="${max}"
      value="${value}"
      aria-label="${label}"
      data-on-input="_peSlide"
    />
    <output id="peNumber" for="peSlider">${value}</output>`;
}

function drawStrip(): void {
  if (!_pe) return;
  const { p, tool } = _pe;
  update(
    $('peTools'),
    html`${_PE_TOOLS.map((each) => {
        const isOn = each.key === 'auto' ? p.auto : each.key === tool;
        const isUsed = isSlider(each) && p[each.key] !== 0;
        return chip('_peSetTool', each.key, `${isUsed ? '• ' : ''}${each.label}`, isOn);
      })}<button class="chip" data-do="_peResetAll">↩ Reset</button>`,
  );
}

function selected(): Tool | undefined {
  return _PE_TOOLS.find(({ key }) => key === _pe?.tool);
}

function _pePD(event: PointerEvent): void {
  if (!cropping()) return;
  const at = pointOn(event);
  const grip = gripAt(at.box, at.x, at.y);
  if (grip === null) return;
  event.preventDefault();
  $('peStage')!.setPointerCapture(event.pointerId);
  _peDrag = { ...at, grip };
}

function _pePM(event: PointerEvent): void {
  if (!_pe || !_peDrag) return;
  const { grip, x, y, box } = _peDrag;
  const now = pointOn(event);
  _pe.p.crop = cropOf(dragged(box, grip, now.x - x, now.y - y));
  placeCrop();
}

function _pePU(): void {
  _peDrag = null;
}

/** The crop without a pointer. */
function nudgeCrop(event: KeyboardEvent): void {
  const [dx, dy] = ARROWS[event.key] ?? [0, 0];
  if (!_pe || !cropping() || (!dx && !dy)) return;
  event.preventDefault();
  _pe.p.crop = cropOf(dragged(cropBox(), event.shiftKey ? 3 : 4, dx, dy));
  placeCrop();
}

const ARROWS: { [key: string]: [number, number] } = {
  ArrowLeft: [-10, 0],
  ArrowRight: [10, 0],
  ArrowUp: [0, -10],
  ArrowDown: [0, 10],
};

function cropping(): boolean {
  return _pe?.tool === 'crop';
}

function cropBox(): Box {
  const { clientWidth, clientHeight } = $('peStage')!;
  return boxOf(_pe?.p.crop ?? null, clientWidth, clientHeight);
}

/** Where a pointer is on the stage, which the page draws larger than its layout. */
function pointOn({ clientX, clientY }: PointerEvent): { x: number; y: number; box: Box } {
  const { left, top, width } = $('peStage')!.getBoundingClientRect();
  const box = cropBox();
  const zoom = width / box.W;
  return { x: (clientX - left) / zoom, y: (clientY - top) / zoom, box };
}
