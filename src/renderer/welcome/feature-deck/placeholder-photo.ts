// The photographs in the drawings of the feature cards: painted, so that no family's picture is shown to another.

/** Pictures to show in place of the painted ones, by scene: a path or a data address. */
const PHOTOS: readonly (string | null)[] = [null, null, null, null];

interface Scene {
  sky: readonly [top: string, horizon: string];
  land: readonly [horizon: string, bottom: string];
  /** Of the picture's height. */
  horizon: number;
  /** Of its width and height. */
  sun: readonly [number, number];
  bokeh: string;
  haze: string;
}

const SCENES: readonly Scene[] = [
  // Warm sand under a low sun
  {
    sky: ['#f0c98a', '#e8a765'],
    land: ['#b8875a', '#7d5535'],
    horizon: 0.62,
    sun: [0.74, 0.3],
    bokeh: '#ffe6bd',
    haze: '#f6d9ac',
  },
  // A green garden in dappled light
  {
    sky: ['#cfe0a8', '#9dba6f'],
    land: ['#6d8b4a', '#37502a'],
    horizon: 0.44,
    sun: [0.22, 0.2],
    bokeh: '#eaf7c8',
    haze: '#cfe3a6',
  },
  // A room by lamplight
  {
    sky: ['#e8c49a', '#c98f63'],
    land: ['#8a5b41', '#452a20'],
    horizon: 0.52,
    sun: [0.5, 0.26],
    bokeh: '#ffdcae',
    haze: '#e6bb8e',
  },
  // Cool dusk
  {
    sky: ['#bcd0e2', '#8ba6c2'],
    land: ['#5c6f85', '#2b3745'],
    horizon: 0.58,
    sun: [0.3, 0.24],
    bokeh: '#dbe9f7',
    haze: '#b6cadd',
  },
];

type Stops = readonly (readonly [at: number, colour: string])[];

/** The address of a picture that looks like a photograph: always the same one for a seed and a size. */
export function placeholderPhoto(seed: number, w: number, h: number): string {
  const i = seed % 4;
  const given = PHOTOS[i];
  if (given) return given;
  const scene = SCENES[i]!;
  const canvas = Object.assign(document.createElement('canvas'), { width: w, height: h });
  const pen = canvas.getContext('2d')!;

  const down = (from: number, to: number, stops: Stops): void => {
    pen.fillStyle = coloured(pen.createLinearGradient(0, from, 0, to), stops);
    pen.fillRect(0, from, w, to - from);
  };
  const glow = (x: number, y: number, inner: number, outer: number, stops: Stops): void => {
    pen.fillStyle = coloured(pen.createRadialGradient(x, y, inner, x, y, outer), stops);
    pen.fillRect(0, 0, w, h);
  };

  const horizon = Math.round(h * scene.horizon);
  const [sunX, sunY] = [w * scene.sun[0], h * scene.sun[1]];
  down(0, horizon, even(scene.sky));
  down(horizon, h, even(scene.land));
  down(horizon - 0.16 * h, horizon + 0.1 * h, [
    [0, 'rgba(255,255,255,0)'],
    [0.55, `${scene.haze}cc`],
    [1, 'rgba(255,255,255,0)'],
  ]);
  glow(sunX, sunY, 0, 0.42 * w, [
    [0, 'rgba(255,250,235,.85)'],
    [0.25, 'rgba(255,240,205,.35)'],
    [1, 'rgba(255,240,205,0)'],
  ]);
  for (let k = 0; k < 16; k++) {
    const t = ((37 * seed + 61 * k) % 100) / 100;
    const u = ((17 * seed + 43 * k) % 100) / 100;
    const [x, y] = [sunX + (t - 0.5) * 0.95 * w, sunY + (u - 0.35) * 0.85 * h];
    const radius = w * (0.018 + ((11 * seed + 7 * k) % 18) / 420);
    pen.fillStyle = coloured(pen.createRadialGradient(x, y, 0, x, y, radius), [
      [0, `${scene.bokeh}66`],
      [0.7, `${scene.bokeh}22`],
      [1, `${scene.bokeh}00`],
    ]);
    pen.beginPath();
    pen.arc(x, y, radius, 0, 2 * Math.PI);
    pen.fill();
  }
  // Something dark and near in a lower corner gives depth; darker edges hold the picture together.
  glow(seed % 2 ? 0.12 * w : 0.88 * w, 1.02 * h, 0, 0.55 * w, even(['rgba(0,0,0,.42)', 'rgba(0,0,0,0)']));
  glow(w / 2, h / 2, 0.22 * w, 0.78 * w, even(['rgba(0,0,0,0)', 'rgba(0,0,0,.3)']));
  return canvas.toDataURL('image/jpeg', 0.88);
}

function even([from, to]: readonly [string, string]): Stops {
  return [
    [0, from],
    [1, to],
  ];
}

function coloured(gradient: CanvasGradient, stops: Stops): CanvasGradient {
  for (const [at, colour] of stops) gradient.addColorStop(at, colour);
  return gradient;
}
