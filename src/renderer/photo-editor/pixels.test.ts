import { expect, test } from 'vitest';
import { dragged, gripAt, type Box, type Grip } from './crop';
import { _peDefaults, _peUntouched, type EditParams } from './params';
import { _peApplyPixels, type Pixels } from './pixels';

function picture(width: number, colours: readonly (readonly [number, number, number])[]): Pixels {
  const data = new Uint8ClampedArray(colours.flatMap((colour) => [...colour, 200]));
  return { data, width, height: colours.length / width };
}

function grey(value: number): [number, number, number] {
  return [value, value, value];
}

/** The colours after the edit, as `red green blue`, or one number where they are equal. */
function after(pixels: Pixels, params: Partial<EditParams>): (string | number)[] {
  _peApplyPixels(pixels, { ..._peDefaults(), ...params });
  const colours = Array.from({ length: pixels.data.length / 4 }, (_, i) =>
    pixels.data.slice(i * 4, i * 4 + 3),
  );
  expect(pixels.data.filter((_, i) => i % 4 === 3).every((alpha) => alpha === 200)).toBe(true);
  return colours.map(([r, g, b]) => (r === g && g === b ? r! : `${r} ${g} ${b}`));
}

test('each tool changes the colours by its own exact rule', () => {
  const tones = [0, 2, 6, 100, 250, 255].map(grey);
  const cases: [Partial<EditParams>, (string | number)[]][] = [
    [{}, [0, 2, 6, 100, 250, 255]],
    // 2.5 and 7.5 round to the even neighbour.
    [{ bright: 50 }, [0, 2, 8, 125, 255, 255]],
    [{ contrast: -100 }, [64, 65, 67, 114, 189, 191]],
    [{ shadows: 100 }, [70, 71, 73, 126, 250, 255]],
    [{ highlights: -100 }, [0, 2, 6, 89, 183, 185]],
    [{ warmth: 100 }, ['28 0 0', '30 2 0', '34 6 0', '128 100 72', '255 250 222', '255 255 227']],
    [{ sat: -100 }, [0, 2, 6, 100, 250, 255]],
    [
      { bright: 100, contrast: 100, shadows: -50, warmth: -50 },
      ['0 0 14', '0 0 14', '0 0 14', '143 157 171', '241 255 255', '241 255 255'],
    ],
  ];
  for (const [params, wanted] of cases)
    expect(after(picture(6, tones), params), JSON.stringify(params)).toEqual(wanted);

  const colours = [
    [200, 100, 50],
    [0, 0, 255],
  ] as const;
  expect(after(picture(2, colours), { sat: -100 })).toEqual([124, 27]);
  expect(after(picture(2, colours), { sat: 100 })).toEqual(['255 76 0', '0 0 255']);
});

test('automatic levels spread the tones, pass over a few stray pixels and leave a flat picture flat', () => {
  const hazy = [0, ...Array.from({ length: 400 }, (_, i) => (i < 200 ? 50 : 200)), 255];
  const levels = after(picture(402, hazy.map(grey)), { auto: true });
  expect([levels[1], levels[300]]).toEqual([0, 255]);
  const fog = Array.from({ length: 400 }, (_, i) => 100 + (i % 30));
  expect(after(picture(400, fog.map(grey)), { auto: true })).toEqual(fog);
});

test('the vignette darkens corners and leaves the middle, and sharpening leaves the edge', () => {
  const even = () =>
    picture(
      9,
      Array.from({ length: 81 }, () => grey(200)),
    );
  const dark = after(even(), { vignette: 100 });
  expect([dark[0], dark[40]]).toEqual([50, 200]);

  const dot = Array.from({ length: 16 }, (_, i) => grey(i === 5 ? 100 : 80));
  // prettier-ignore
  expect(after(picture(4, dot), { sharpen: 100 })).toEqual([
    80, 80, 80, 80,
    80, 112, 77, 80,
    80, 77, 80, 80,
    80, 80, 80, 80,
  ]);
});

test('an edit counts once it changes anything, and a crop dragged back to the edges doesn’t', () => {
  const untouched = (params: Partial<EditParams>): boolean => _peUntouched({ ..._peDefaults(), ...params });
  expect([
    untouched({}),
    untouched({ crop: { x: 0.0019, y: 0, w: 0.9981, h: 1 } }),
    untouched({ crop: { x: 0.002, y: 0, w: 0.998, h: 1 } }),
    untouched({ rot: 90 }),
    untouched({ auto: true }),
    untouched({ sharpen: 1 }),
  ]).toEqual([true, true, false, false, false, false]);
});

test('the crop is held at the first corner in reach or inside, and stays on the stage', () => {
  const box: Box = { x: 100, y: 100, w: 30, h: 200, W: 400, H: 400 };
  const grips = [
    [115, 110],
    [125, 290],
    [128, 290],
    [115, 200],
    [90, 200],
    [126, 126],
  ].map(([x, y]) => gripAt(box, x!, y!));
  expect(grips).toEqual([0, 2, 3, 4, null, 4]);

  const whole: Box = { x: 0, y: 0, w: 400, h: 300, W: 400, H: 300 };
  const strip: Box = { ...whole, h: 17, H: 17 };
  const cases: [Box, Grip, number, number, [number, number, number, number]][] = [
    [whole, 0, 50, 20, [50, 20, 350, 280]],
    [whole, 0, 900, 900, [360, 260, 40, 40]],
    [whole, 1, -900, -50, [0, 0, 40, 300]],
    [whole, 2, -50, -900, [0, 0, 400, 40]],
    [{ ...whole, x: 10, y: 10, w: 100, h: 100 }, 3, 900, 900, [10, 10, 390, 290]],
    [{ ...whole, x: 10, y: 10, w: 100, h: 100 }, 4, -90, 900, [0, 200, 100, 100]],
    // A panorama may be lower than the smallest crop.
    [strip, 0, 10, 5, [10, 0, 390, 17]],
  ];
  for (const [from, grip, dx, dy, wanted] of cases) {
    const { x, y, w, h } = dragged(from, grip, dx, dy);
    expect([x, y, w, h]).toEqual(wanted);
  }
});
