// Pictures for the sample family: quiet landscapes and rooms, and what a child would draw. Each is made from a few
// shapes, a palette and a number that varies it, so the same number always gives the same picture.

import sharp from 'sharp';

/**
 * Taken from the keys of the object below, so adding a method there is enough to make its name a
 * valid scene. Renaming one also affects the mail attachments, which find their scene by file
 * name.
 */
export type Scene = keyof typeof scenes;
export type Drawing = keyof typeof drawings;

export interface Size {
  width: number;
  height: number;
}

/**
 * One generator serves the whole picture. Its first number picks the palette and the scene uses
 * the numbers after that, so an extra random() call early in a scene shifts everything drawn later
 * for the same seed.
 */
export function samplePhoto(scene: Scene, seed: number, size: Size): Promise<Buffer> {
  const random = randomFrom(seed);
  return toJpeg(scenes[scene]({ ...size, random, colours: pick(random, palettes) }), size, 78);
}

/**
 * Drawings are laid out on paper of 400 by 300 units, and the viewBox scales that to the wanted
 * size. 800 by 600 doubles every length; a size that isn't 4:3 keeps the proportions and leaves
 * margins beside the paper.
 */
export function sampleDrawing(drawing: Drawing, seed: number, size: Size): Promise<Buffer> {
  const paper = `<rect width="400" height="300" fill="#f6f1e6"/>`;
  // The lines inside inherit this width and these round ends, since line() writes just a colour
  // and an opacity. Without fill="none" SVG would fill the open strokes with black.
  const crayon = `<g fill="none" stroke-linecap="round" stroke-linejoin="round" stroke-width="5">`;
  const shapes = `<svg viewBox="0 0 400 300" width="${size.width}" height="${size.height}">${paper}${crayon}${drawings[drawing](randomFrom(seed))}</g></svg>`;
  return toJpeg(shapes, size, 82);
}

/** Numbers from 0 to 1 that look random and are the same each time. */
export function randomFrom(seed: number): () => number {
  // The state lives in this closure, so two generators don't disturb each other. Adding 1 lets
  // seed 0 start from the constant instead of from 0.
  let state = (seed + 1) * 0x9e3779b1;
  return () => {
    // The | 0 wraps the sum to 32 bits, so the state can't grow until it loses its low digits.
    state = (state + 0x6d2b79f5) | 0;
    // Math.imul keeps the low 32 bits of the product. A plain * would round large products and
    // lose just the bits that the next shifts mix in.
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    // >>> 0 turns the signed result into 0 up to 2 ** 32 - 1. Divided by 2 ** 32 it can be 0 but
    // stays below 1, which pick relies on to stay inside its list.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/**
 * Uses up one random number. With five entries 0.5 gives index 2 and 0.99 gives index 4. The list
 * must not be empty: the cast would hide the undefined that comes back.
 */
export function pick<T>(random: () => number, from: readonly T[]): T {
  return from[Math.floor(random() * from.length)] as T;
}

/** Sky from top to horizon, the light in it, and the land from far to near. */
interface Palette {
  sky: [string, string];
  light: string;
  land: [string, string, string];
}

/**
 * What a scene and its helpers share. The generator is the same one throughout, so sky pieces,
 * ridges and trees draw their numbers from it in the order in which they are called.
 */
interface Canvas extends Size {
  random: () => number;
  colours: Palette;
}

/**
 * The length and order of this list decide which palette a seed gets. Adding a sixth or moving one
 * changes the colours of existing pictures, though the shapes still use the same later numbers.
 */
const palettes: Palette[] = [
  { sky: ['#f0c987', '#dd9a6c'], light: '#fde6b8', land: ['#8c5d42', '#5b3a2b', '#2f221c'] },
  { sky: ['#a9c6d8', '#f0d9bf'], light: '#fff3d9', land: ['#7d9a92', '#4f6f66', '#2a403b'] },
  { sky: ['#c9b6d4', '#f2c4a8'], light: '#ffe9cf', land: ['#8a7396', '#584a6b', '#2e2941'] },
  { sky: ['#8fb7c9', '#dfe8da'], light: '#fffbe8', land: ['#8fae7a', '#5d8156', '#33503a'] },
  { sky: ['#e7b8a0', '#f3dcb4'], light: '#fff0d2', land: ['#b77f5e', '#7f553f', '#43302a'] },
];

/**
 * A scene returns SVG shapes as one string, and what stands later in it covers what stands
 * earlier. That is why the sky comes first. Most measures are shares of the width or height, so a
 * scene adapts to the size asked for.
 */
const scenes = {
  hills(canvas: Canvas): string {
    const { width, height, colours } = canvas;
    // Three ridges at 58, 72 and 86 per cent of the height, far to near. A ridge is filled down to
    // the lower edge, so the order matters: drawn the other way round, the far one would cover the
    // near ones.
    const ridges = colours.land.map((colour, i) =>
      ridge(canvas, height * (0.58 + i * 0.14), height * 0.06, colour),
    );
    return sky(canvas) + disc(width * 0.72, height * 0.34, height * 0.11, colours.light) + ridges.join('');
  },

  sea(canvas: Canvas): string {
    const { width, height, random, colours } = canvas;
    const horizon = height * 0.52;
    // The light stands between a quarter and three quarters of the width. The glints are centred
    // on the same x, which makes them read as its reflection.
    const x = width * (0.25 + random() * 0.5);
    // Squaring i widens the gaps towards the viewer. At a height of 900 the horizon is at 468, the
    // first glint at 476 and the last at 719. The reach grows as well, with a random factor
    // between 0.5 and 1.5.
    const glints = Array.from({ length: 16 }, (_, i) => {
      const y = horizon + 8 + i * i * height * 0.0012;
      const reach = width * (0.02 + i * 0.006) * (0.5 + random());
      return `<rect x="${x - reach}" y="${y}" width="${reach * 2}" height="${2 + i * 0.3}" rx="2" fill="${colours.light}" opacity=".5"/>`;
    });
    const [far, , near] = colours.land;
    // The boat goes to the side away from the light, so the sail doesn't stand in the glints.
    const at = width * (x < width / 2 ? 0.76 : 0.24);
    const sail = height * 0.09;
    // The halo of the light reaches 10.5 per cent of the height around a centre 9 per cent above
    // the horizon. The water comes after it and cuts off the part that hangs below.
    return (
      sky(canvas) +
      disc(x, horizon - height * 0.09, height * 0.07, colours.light) +
      `<rect y="${horizon}" width="${width}" height="${height}" fill="${far}"/>${glints.join('')}` +
      `<path d="M${at} ${horizon + 3}v${-sail}l${sail * 0.55} ${sail * 0.82}z" fill="#f7efe0"/><path d="M${at - sail * 0.35} ${horizon + 4}h${sail}l${-sail * 0.16} ${sail * 0.16}h${-sail * 0.66}z" fill="${near}"/>` +
      ridge(canvas, height * 0.86, height * 0.03, '#e3c79c')
    );
  },

  meadow(canvas: Canvas): string {
    const { width, height, random, colours } = canvas;
    // Five trees, a fifth of the width apart, with a shift of up to 8 per cent so that the row
    // doesn't look planted. The trunk comes before the crown, which hides its upper end.
    const trees = Array.from({ length: 5 }, (_, i) => {
      const size = height * (0.05 + random() * 0.06);
      const x = width * (0.08 + i * 0.2 + random() * 0.08);
      const y = height * (0.6 + random() * 0.04);
      return `<rect x="${x - size * 0.09}" y="${y}" width="${size * 0.18}" height="${size * 1.1}" fill="${colours.land[2]}"/><circle cx="${x}" cy="${y - size * 0.4}" r="${size}" fill="${colours.land[1]}"/><circle cx="${x - size * 0.3}" cy="${y - size * 0.7}" r="${size * 0.55}" fill="${colours.land[0]}" opacity=".7"/>`;
    });
    // One number sets both place and size. Depth 0 is a dot of radius 2 at 80 per cent of the
    // height, depth 1 a dot of radius 8 at the lower edge, so nearer flowers are larger.
    const flowers = Array.from({ length: 70 }, () => {
      const depth = random();
      const colour = pick(random, ['#fff3d9', '#f2c46d', '#e59a86']);
      return `<circle cx="${random() * width}" cy="${height * (0.8 + depth * 0.2)}" r="${2 + depth * 6}" fill="${colour}"/>`;
    });
    // The trees stand between two ridges: the far one lies behind them, and the near one covers
    // the foot of a trunk that reaches down to it.
    return (
      sky(canvas) +
      clouds(canvas) +
      ridge(canvas, height * 0.6, height * 0.04, colours.land[0]) +
      trees.join('') +
      ridge(canvas, height * 0.74, height * 0.03, '#7f9a5a') +
      flowers.join('')
    );
  },

  // Takes no colour from the palette, so seeds change the stars and the line of the hills but not
  // the mood. The palette's number has been used by then all the same.
  night(canvas: Canvas): string {
    const { width, height, random } = canvas;
    // Stars are scattered over the upper 70 per cent. Some fall where the hills will be, and the
    // ridges drawn afterwards hide those.
    const stars = Array.from(
      { length: 90 },
      () =>
        `<circle cx="${random() * width}" cy="${random() * height * 0.7}" r="${0.8 + random() * 1.8}" fill="#fdf3d7" opacity="${0.3 + random() * 0.7}"/>`,
    );
    const tent = width * 0.38;
    const ground = height * 0.86;
    // The tent is measured by the height in both directions and only placed by the width, so it
    // keeps its shape in a wide or a narrow picture.
    const size = height * 0.17;
    return (
      gradient(canvas, '#141c33', '#4b4a6b') +
      stars.join('') +
      disc(width * 0.76, height * 0.24, height * 0.06, '#f8edcf') +
      ridge(canvas, height * 0.7, height * 0.06, '#262a42') +
      ridge(canvas, height * 0.84, height * 0.02, '#14161f') +
      `<path d="M${tent - size} ${ground}L${tent} ${ground - size * 1.1}L${tent + size} ${ground}z" fill="#e8a95c"/><path d="M${tent - size * 0.24} ${ground}L${tent} ${ground - size * 0.8}L${tent + size * 0.24} ${ground}z" fill="#fbe0a4"/>`
    );
  },

  lake(canvas: Canvas): string {
    const { width, height, colours } = canvas;
    const shore = height * 0.55;
    // Two ridges, the second lower and nearer. The fallback is there for the type checker, since 0
    // and 1 both have a colour.
    const hills = [0, 1]
      .map((i) => ridge(canvas, height * (0.4 + i * 0.08), height * 0.07, colours.land[i] ?? ''))
      .join('');
    // The powers above 1 crowd the planks near the shore and spread them towards the viewer. The
    // first is 6 per cent of the width across and the twelfth about 27, which makes the jetty seem
    // to run away.
    const planks = Array.from({ length: 12 }, (_, i) => {
      const y = shore + (height - shore) * (i / 12) ** 1.6;
      const half = width * (0.03 + 0.12 * (i / 12) ** 1.3);
      return `<rect x="${width / 2 - half}" y="${y}" width="${half * 2}" height="${(height - shore) * 0.045 * (0.3 + i / 8)}" fill="#5c4636"/>`;
    });
    // The mirror maps y to twice the shore minus y: with a height of 900 the shore at 495 stays
    // put and a hilltop at 360 lands at 630. The clip is needed because ridges are filled to the
    // lower edge; unclipped, the part below the shore would be mirrored up over the sky.
    return (
      sky(canvas) +
      `<clipPath id="above"><rect width="${width}" height="${shore}"/></clipPath><g id="shore" clip-path="url(#above)">${disc(width * 0.3, height * 0.26, height * 0.07, colours.light)}${hills}</g>` +
      `<rect y="${shore}" width="${width}" height="${height}" fill="${colours.sky[1]}"/><use href="#shore" transform="matrix(1 0 0 -1 0 ${shore * 2})" opacity=".55"/>` +
      planks.join('')
    );
  },

  forest(canvas: Canvas): string {
    const { width, height, random, colours } = canvas;
    // Three rows of 9, 7 and 5 trunks. Nearer rows have fewer, thicker and more solid ones, with
    // opacities of 0.55, 0.77 and 0.99.
    const rows = colours.land.map((colour, row) => {
      const count = 9 - row * 2;
      return Array.from({ length: count }, (_, i) => {
        const thick = width * (0.014 + row * 0.014) * (0.8 + random() * 0.5);
        // Every trunk stays in its own slot and starts between 20 and 80 per cent of the way
        // across it, so two in a row don't start at the same spot. At a width of 1200 the slots of
        // the first row are 133 wide.
        const x = (width * (i + 0.2 + random() * 0.6)) / count;
        const lean = (random() - 0.5) * width * 0.03;
        return `<path d="M${x} ${height}L${x + lean} 0h${thick * 0.8}L${x + thick} ${height}z" fill="${colour}" opacity="${0.55 + row * 0.22}"/>`;
      }).join('');
    });
    const path = `<path d="M${width * 0.36} ${height}Q${width * 0.52} ${height * 0.84} ${width * 0.47} ${height * 0.72}h${width * 0.05}Q${width * 0.64} ${height * 0.84} ${width * 0.66} ${height}z" fill="${colours.light}" opacity=".75"/>`;
    // The rows are taken apart so that ground and path can go between them: the far trunks sink
    // behind the ridge, while the nearer ones stand in front of the path.
    return (
      gradient(canvas, colours.light, colours.sky[0]) +
      rows[0] +
      ridge(canvas, height * 0.74, height * 0.02, colours.land[1]) +
      path +
      rows[1] +
      rows[2]
    );
  },

  party(canvas: Canvas): string {
    const { width, height, random, colours } = canvas;
    const bright = ['#d98f6f', '#e3c06a', '#7fa6a3', '#b98aa6', '#8fae7a'];
    // The six strings meet at the middle, 75 per cent down. The cake drawn later covers that spot,
    // so the knot isn't seen. The sixth balloon takes the first colour again through i % 5.
    const balloons = Array.from({ length: 6 }, (_, i) => {
      const size = height * (0.08 + random() * 0.03);
      const x = width * (0.12 + i * 0.15 + random() * 0.04);
      const y = height * (0.2 + random() * 0.2);
      return `<path d="M${x} ${y + size}Q${x - 14} ${y + size * 2.4} ${width / 2} ${height * 0.75}" stroke="#8a7a68" stroke-width="2" fill="none" opacity=".6"/><ellipse cx="${x}" cy="${y}" rx="${size * 0.84}" ry="${size}" fill="${bright[i % 5]}"/><ellipse cx="${x - size * 0.28}" cy="${y - size * 0.4}" rx="${size * 0.14}" ry="${size * 0.24}" fill="#fff" opacity=".45"/>`;
    });
    // A reference point rather than a corner: the body runs from 11 per cent above y to 10 below
    // it, which is 86 per cent of the height, where the table begins. Change one of these and the
    // cake floats or sinks.
    const cake = { x: width / 2, y: height * 0.76, half: height * 0.19 };
    // i - 2 puts the third candle in the middle and two on either side. A candle starts 17 per
    // cent above the reference point and is 6 long, so it ends exactly on the cake.
    const candles = Array.from({ length: 5 }, (_, i) => {
      const x = cake.x + (i - 2) * cake.half * 0.34;
      const top = cake.y - height * 0.17;
      return `<rect x="${x - 4}" y="${top}" width="8" height="${height * 0.06}" rx="2" fill="${bright[i]}"/><ellipse cx="${x}" cy="${top - 11}" rx="6" ry="11" fill="#f0a23c"/>`;
    });
    return (
      gradient(canvas, '#efe0c8', colours.sky[1]) +
      balloons.join('') +
      `<rect y="${height * 0.86}" width="${width}" height="${height}" fill="#8a6248"/>` +
      `<rect x="${cake.x - cake.half}" y="${cake.y - height * 0.11}" width="${cake.half * 2}" height="${height * 0.21}" rx="14" fill="#fbf2e2"/><rect x="${cake.x - cake.half}" y="${cake.y - height * 0.02}" width="${cake.half * 2}" height="${height * 0.035}" fill="#d98f6f"/>` +
      candles.join('')
    );
  },

  table(canvas: Canvas): string {
    const { width, height, random, colours } = canvas;
    const top = height * 0.66;
    // Odd pieces sit a little higher, which makes a heap out of a row. They have to be drawn
    // before the bowl, whose front hides their lower parts.
    const fruit = Array.from({ length: 5 }, (_, i) => {
      const colour = pick(random, ['#d9873f', '#c95f4a', '#dcb54e', '#9aa85a']);
      const x = width * 0.42 + (i - 2) * height * 0.075;
      return `<circle cx="${x}" cy="${top - height * (0.1 + (i % 2) * 0.035)}" r="${height * 0.055}" fill="${colour}"/>`;
    });
    // Must match the 0.42 used for the fruit above, or the heap would sit beside the bowl.
    const bowl = width * 0.42;
    const wide = height * 0.24;
    const mug = width * 0.73;
    return (
      gradient(canvas, '#d9cdb8', '#b7a78e') +
      `<path d="M0 0h${width * 0.5}L${width * 0.3} ${top}H0z" fill="${colours.light}" opacity=".5"/>` +
      `<rect y="${top}" width="${width}" height="${height}" fill="#7b573f"/><rect y="${top}" width="${width}" height="10" fill="#916a4f"/>` +
      fruit.join('') +
      `<path d="M${bowl - wide} ${top - height * 0.1}h${wide * 2}q${-wide * 0.2} ${height * 0.17} ${-wide} ${height * 0.17}t${-wide} ${-height * 0.17}z" fill="#e9e2d4"/>` +
      `<rect x="${mug}" y="${top - height * 0.1}" width="${height * 0.12}" height="${height * 0.14}" rx="8" fill="${colours.land[1]}"/><circle cx="${mug + height * 0.13}" cy="${top - height * 0.03}" r="${height * 0.035}" fill="none" stroke="${colours.land[1]}" stroke-width="9"/>`
    );
  },

  kite(canvas: Canvas): string {
    const { width, height, random, colours } = canvas;
    const x = width * (0.55 + random() * 0.2);
    const y = height * 0.28;
    const size = height * 0.12;
    // Four bows, stepping left and down from the kite roughly along its string. Their offsets
    // follow the kite's size, but the bows themselves have a fixed size in pixels.
    const tail = Array.from({ length: 4 }, (_, i) => {
      const at = [x - size * (0.5 + i * 0.5), y + size * (1.7 + i * 0.42)];
      return `<path d="M${at[0]} ${at[1]}l-16 -9v18zl16 -9v18z" fill="${colours.land[0]}"/>`;
    });
    return (
      sky(canvas) +
      clouds(canvas) +
      `<path d="M${x} ${y + size}C${x - size} ${y + size * 2.4} ${x - size * 3} ${y + size * 2.6} ${width * 0.2} ${height * 0.8}" fill="none" stroke="#5b4a3c" stroke-width="2.5"/>` +
      `<g transform="rotate(18 ${x} ${y})"><path d="M${x} ${y - size}L${x + size * 0.7} ${y}L${x} ${y + size * 1.2}L${x - size * 0.7} ${y}z" fill="#cf6f4e"/><path d="M${x} ${y - size}L${x + size * 0.7} ${y}H${x - size * 0.7}z" fill="#e6b45c"/></g>` +
      tail.join('') +
      ridge(canvas, height * 0.82, height * 0.05, colours.land[1])
    );
  },

  rain(canvas: Canvas): string {
    const { width, height, random } = canvas;
    // Drops start in the upper 80 per cent and are added last, so the rain also falls in front of
    // the umbrellas.
    const drops = Array.from({ length: 150 }, () => {
      const x = random() * width;
      const y = random() * height * 0.8;
      return `<path d="M${x} ${y}l-7 26" stroke="#dfe8ec" stroke-width="2" opacity="${0.2 + random() * 0.4}"/>`;
    });
    // The stick comes first and the canopy covers its top. The arc spans twice the size, and the
    // lower edge comes back in three scallops of 0.667 each, together the same length.
    const umbrella = (x: number, y: number, size: number, colour: string): string =>
      `<path d="M${x} ${y}v${size * 1.25}" stroke="#2f3437" stroke-width="6"/><path d="M${x - size} ${y}a${size} ${size * 0.9} 0 0 1 ${size * 2} 0q${-size / 3} ${-size * 0.2} ${-size * 0.667} 0q${-size / 3} ${-size * 0.2} ${-size * 0.667} 0q${-size / 3} ${-size * 0.2} ${-size * 0.667} 0z" fill="${colour}"/>`;
    const puddle = (x: number, y: number, size: number): string =>
      `<ellipse cx="${x}" cy="${y}" rx="${size}" ry="${size * 0.16}" fill="#b9cad1" opacity=".8"/>`;
    return (
      gradient(canvas, '#7f949d', '#b9c4c3') +
      ridge(canvas, height * 0.66, height * 0.04, '#6a7d78') +
      `<rect y="${height * 0.76}" width="${width}" height="${height}" fill="#55625f"/>` +
      puddle(width * 0.3, height * 0.9, width * 0.13) +
      puddle(width * 0.7, height * 0.84, width * 0.09) +
      umbrella(width * 0.42, height * 0.48, height * 0.19, '#d9a441') +
      umbrella(width * 0.63, height * 0.6, height * 0.12, '#c4604a') +
      drops.join('')
    );
  },

  garden(canvas: Canvas): string {
    const { width, height, random, colours } = canvas;
    // Seven stems, 14 per cent of the width apart, running from the lower edge up to the flower.
    // Later flowers overlap earlier ones.
    const flowers = Array.from({ length: 7 }, (_, i) => {
      const x = width * (0.08 + i * 0.14 + (random() - 0.5) * 0.05);
      const y = height * (0.34 + random() * 0.26);
      const size = height * (0.05 + random() * 0.03);
      // One petal drawn straight up and turned about the centre in steps of 30 degrees, so twelve
      // close the circle. The dark middle is added after them and hides their inner ends.
      const petals = Array.from(
        { length: 12 },
        (_unused, p) =>
          `<ellipse cx="${x}" cy="${y - size}" rx="${size * 0.3}" ry="${size * 0.62}" fill="${p % 2 ? '#e8b042' : '#f2c75f'}" transform="rotate(${p * 30} ${x} ${y})"/>`,
      );
      return `<path d="M${x} ${y}Q${x + 12} ${height * 0.7} ${x} ${height}" stroke="#5d7c47" stroke-width="9" fill="none"/><ellipse cx="${x + size}" cy="${y + size * 3.4}" rx="${size}" ry="${size * 0.4}" fill="#6f9155" transform="rotate(-24 ${x} ${y + size * 3.4})"/>${petals.join('')}<circle cx="${x}" cy="${y}" r="${size * 0.62}" fill="#5a3c24"/>`;
    });
    return sky(canvas) + ridge(canvas, height * 0.62, height * 0.03, colours.land[0]) + flowers.join('');
  },
};

/**
 * These work in the 400 by 300 units of the paper, not in pixels. The pieces are listed from back
 * to front, and the same order decides which random numbers they get.
 */
const drawings = {
  house(random: () => number): string {
    return [
      scribble(random, 20, 270, 380, 292, '#6fa04f'),
      line(random, '#c9543f', [120, 268], [118, 160], [262, 162], [264, 270], [120, 268]),
      line(random, '#7a4a2c', [100, 164], [190, 88], [284, 166], [100, 164]),
      line(random, '#3d6fb0', [176, 268], [176, 212], [208, 212], [208, 268]),
      line(random, '#3d6fb0', [136, 182], [164, 182], [164, 206], [136, 206], [136, 182]),
      sun(random, 342, 52),
      person(random, 60, 226, '#8a4fa0'),
      person(random, 320, 238, '#d98a2b'),
    ].join('');
  },

  rainbow(random: () => number): string {
    // Thirteen points, 15 degrees apart, from left to right around (200, 250). The outer band has
    // radius 170: it starts at (30, 250), passes (200, 80) and ends at (370, 250). The inner one
    // has 105. The sine is subtracted because y grows downwards.
    const bands = ['#cf4a3d', '#e58a34', '#e9c53f', '#69a352', '#3f7cc0', '#7d56a5'].map((colour, i) =>
      line(
        random,
        colour,
        ...Array.from({ length: 13 }, (_, step): Point => {
          const angle = Math.PI * (1 - step / 12);
          const reach = 170 - i * 13;
          return [200 + Math.cos(angle) * reach, 250 - Math.sin(angle) * reach];
        }),
      ),
    );
    return [...bands, sun(random, 50, 50), scribble(random, 10, 262, 390, 292, '#6fa04f')].join('');
  },

  cat(random: () => number): string {
    // Nothing is filled, so body, head and legs stay visible where they overlap, as they do with
    // crayon on paper.
    return [
      ring(random, '#d9812f', 180, 190, 74, 56),
      ring(random, '#d9812f', 268, 122, 40, 36),
      line(random, '#d9812f', [238, 98], [238, 66], [262, 88]),
      line(random, '#d9812f', [276, 88], [302, 66], [300, 100]),
      line(random, '#d9812f', [108, 180], [70, 150], [64, 104], [88, 88]),
      ...[132, 162, 202, 230].map((x) => line(random, '#d9812f', [x, 236], [x - 2, 276])),
      fine(
        [
          ring(random, '#3a3a3a', 256, 116, 3, 4),
          ring(random, '#3a3a3a', 282, 116, 3, 4),
          line(random, '#3a3a3a', [262, 134], [269, 140], [277, 133]),
          line(random, '#8a8a8a', [296, 128], [332, 120]),
          line(random, '#8a8a8a', [296, 134], [332, 138]),
        ].join(''),
      ),
      sun(random, 52, 46),
    ].join('');
  },

  family(random: () => number): string {
    const colours = ['#3f7cc0', '#cf4a3d', '#69a352', '#e58a34', '#8a4fa0'];
    // The number is the height of the head, and person() puts all feet on the same ground. A head
    // at 104 therefore gives the tallest figure and one at 214 the shortest, which leaves the
    // right corner free for the sun.
    const people = [104, 116, 164, 190, 214].map((y, i) => person(random, 56 + i * 72, y, colours[i] ?? ''));
    return [...people, scribble(random, 14, 272, 386, 290, '#6fa04f'), sun(random, 350, 44)].join('');
  },

  boat(random: () => number): string {
    return [
      line(random, '#7a4a2c', [96, 214], [130, 258], [268, 260], [306, 212], [96, 214]),
      line(random, '#7a4a2c', [198, 212], [200, 62]),
      line(random, '#cf4a3d', [204, 72], [290, 192], [206, 194]),
      line(random, '#e9b52f', [192, 84], [122, 194], [192, 194]),
      person(random, 146, 182, '#8a4fa0'),
      scribble(random, 8, 262, 392, 292, '#3f7cc0'),
      sun(random, 52, 46),
    ].join('');
  },

  whale(random: () => number): string {
    return [
      ring(random, '#3f6fa8', 180, 186, 118, 62),
      line(random, '#3f6fa8', [294, 172], [340, 128], [352, 166], [380, 158], [346, 204], [296, 196]),
      line(random, '#5aa0cf', [140, 122], [136, 84], [108, 66]),
      line(random, '#5aa0cf', [142, 122], [148, 82], [176, 62]),
      fine(
        [
          ring(random, '#3a3a3a', 112, 172, 4, 5),
          line(random, '#3a3a3a', [76, 206], [102, 220], [134, 214]),
        ].join(''),
      ),
      scribble(random, 8, 258, 392, 290, '#5aa0cf'),
      sun(random, 340, 46),
    ].join('');
  },

  flower(random: () => number): string {
    // Nine petals, 40 degrees apart. With radius 23 on a circle of 58 they overlap each other
    // slightly and begin 35 from the centre, just outside the brown ring of 32.
    const petals = Array.from({ length: 9 }, (_, i) => {
      const angle = (i / 9) * Math.PI * 2;
      return ring(random, '#e9b52f', 200 + Math.cos(angle) * 58, 110 + Math.sin(angle) * 58, 23, 23);
    });
    return [
      line(random, '#5c9440', [200, 176], [206, 226], [200, 282]),
      line(random, '#5c9440', [202, 246], [256, 212], [272, 228], [204, 258]),
      ...petals,
      ring(random, '#7a4a2c', 200, 110, 32, 32),
      ring(random, '#7a4a2c', 200, 110, 14, 14),
      scribble(random, 14, 272, 386, 292, '#6fa04f'),
      person(random, 76, 224, '#cf4a3d'),
    ].join('');
  },

  rocket(random: () => number): string {
    // A star is one unbroken stroke: left to right, back to the middle, up, then down. The stars
    // take their random numbers before the rocket does, although they are laid over it at the end.
    const stars = [
      [44, 60],
      [92, 150],
      [318, 52],
      [352, 166],
      [292, 118],
    ].map(([x = 0, y = 0]) =>
      line(random, '#e9b52f', [x - 9, y], [x + 9, y], [x, y], [x, y - 10], [x, y + 10]),
    );
    return [
      line(random, '#cf4a3d', [164, 214], [164, 112], [200, 46], [236, 112], [236, 214], [164, 214]),
      line(random, '#3f7cc0', [164, 168], [128, 222], [164, 214]),
      line(random, '#3f7cc0', [236, 168], [272, 222], [236, 214]),
      ring(random, '#3f7cc0', 200, 128, 19, 19),
      line(random, '#e58a34', [176, 220], [184, 268], [200, 236], [214, 272], [226, 220]),
      ...stars,
    ].join('');
  },
};

/**
 * x, then y, with y growing downwards. The fixed length lets the helpers take both apart without a
 * check for undefined.
 */
type Point = [number, number];

/**
 * Both kinds of picture end here. What reaches past the edges is cut off by the outer svg, so
 * shapes may be larger than the picture. JPEG has no transparency, hence the flatten.
 */
function toJpeg(shapes: string, { width, height }: Size, quality: number): Promise<Buffer> {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${shapes}</svg>`;
  return sharp(Buffer.from(svg)).flatten().jpeg({ quality, mozjpeg: false }).toBuffer();
}

function sky(canvas: Canvas): string {
  return gradient(canvas, ...canvas.colours.sky);
}

/**
 * The lower colour is reached at three quarters of the height and stays from there on. The
 * rectangle covers everything, so this goes first, and once per picture, because the id it refers
 * to must be unique.
 */
function gradient({ width, height }: Size, from: string, to: string): string {
  return `<defs><linearGradient id="sky" x1="0" y1="0" x2="0" y2="1"><stop offset="0" stop-color="${from}"/><stop offset=".75" stop-color="${to}"/></linearGradient></defs><rect width="${width}" height="${height}" fill="url(#sky)"/>`;
}

/**
 * A halo half as wide again, at a quarter of the strength, lies under the solid disc.
 */
function disc(x: number, y: number, radius: number, colour: string): string {
  return `<circle cx="${x}" cy="${y}" r="${radius * 1.5}" fill="${colour}" opacity=".25"/><circle cx="${x}" cy="${y}" r="${radius}" fill="${colour}"/>`;
}

/**
 * The opacity belongs to the group, not to the three shapes, so the places where they overlap
 * don't turn out denser than the rest.
 */
function clouds({ width, height, random, colours }: Canvas): string {
  return Array.from({ length: 4 }, (_, i) => {
    const x = width * (0.1 + i * 0.25 + random() * 0.08);
    const y = height * (0.12 + random() * 0.2);
    const size = height * (0.025 + random() * 0.02);
    return `<g fill="${colours.light}" opacity=".8"><ellipse cx="${x}" cy="${y}" rx="${size * 3.4}" ry="${size * 0.8}"/><circle cx="${x - size}" cy="${y - size * 0.5}" r="${size}"/><circle cx="${x + size * 0.7}" cy="${y - size * 0.7}" r="${size * 1.3}"/></g>`;
  }).join('');
}

/** A soft line of hills, filled down to the lower edge. */
function ridge({ width, height, random }: Canvas, y: number, rise: number, colour: string): string {
  const steps = 6;
  // Nine points for six steps: the line starts one step before the left edge and ends one after
  // the right. At a width of 1200 that is from -200 to 1400, which keeps its ends out of sight.
  // Heights vary by up to the rise, both ways.
  const points = Array.from({ length: steps + 3 }, (_, i): Point => [
    ((i - 1) * width) / steps,
    y + (random() - 0.5) * 2 * rise,
  ]);
  let path = `M${-width} ${height}L${points[0]?.join(' ')}`;
  for (let i = 0; i < points.length - 1; i++) {
    const [here, next] = [points[i] as Point, points[i + 1] as Point];
    const middle = (here[0] + next[0]) / 2;
    // Both control points sit halfway across, one at the height of each end. The curve leaves and
    // arrives level, so neighbouring stretches join without a kink.
    path += `C${middle} ${here[1]} ${middle} ${next[1]} ${next[0]} ${next[1]}`;
  }
  return `<path d="${path}V${height}z" fill="${colour}"/>`;
}

/** A crayon's line: each stretch drawn twice by a hand that isn't steady yet. */
function line(random: () => number, colour: string, ...points: Point[]): string {
  // Called once per stroke, so the two strokes wander differently, by up to 2.5 units each way. A
  // point uses up four random numbers in all.
  const shaky = (): string =>
    points.map(([x, y]) => `${x + (random() - 0.5) * 5} ${y + (random() - 0.5) * 5}`).join('L');
  return `<path d="M${shaky()}" stroke="${colour}" opacity=".85"/><path d="M${shaky()}" stroke="${colour}" opacity=".45"/>`;
}

function ring(
  random: () => number,
  colour: string,
  x: number,
  y: number,
  across: number,
  down: number,
): string {
  // Fourteen steps need fifteen points: the last has the angle of the first and closes the shape.
  // It gets its own wobble, so the ends don't quite meet.
  const points = Array.from({ length: 15 }, (_, i): Point => {
    const angle = (i / 14) * Math.PI * 2;
    return [x + Math.cos(angle) * across, y + Math.sin(angle) * down];
  });
  return line(random, colour, ...points);
}

function scribble(
  random: () => number,
  left: number,
  top: number,
  right: number,
  bottom: number,
  colour: string,
): string {
  // A zigzag with a turn every 9 units. From 20 to 380 that is 40 points, the last at 371,
  // starting at the bottom and alternating with the top.
  const count = Math.round((right - left) / 9);
  const points = Array.from({ length: count }, (_, i): Point => [left + i * 9, i % 2 ? top : bottom]);
  return line(random, colour, ...points);
}

/**
 * The inner group overrides the crayon's width of 5 for faces and whiskers, which works because
 * the lines carry no width of their own.
 */
function fine(shapes: string): string {
  return `<g stroke-width="2">${shapes}</g>`;
}

function sun(random: () => number, x: number, y: number): string {
  // Eight rays at 45 degrees. They run from 29 to 43 units out, which leaves a gap around the ring
  // of 20.
  const rays = Array.from({ length: 8 }, (_, i) => {
    const [across, down] = [Math.cos((i * Math.PI) / 4), Math.sin((i * Math.PI) / 4)];
    return line(random, '#e9c53f', [x + across * 29, y + down * 29], [x + across * 43, y + down * 43]);
  });
  return ring(random, '#e9b52f', x, y, 20, 20) + rays.join('');
}

/**
 * x and y are the middle of the head. The ground is fixed at 278 and the hip lies 60 per cent of
 * the way down, so with the head at 104 it is at about 208. Arms keep their distance from the
 * head; the trunk and legs take up the difference in height.
 */
function person(random: () => number, x: number, y: number, colour: string): string {
  const foot = 278;
  const hip = y + (foot - y) * 0.6;
  return [
    ring(random, colour, x, y, 14, 14),
    line(random, colour, [x, y + 14], [x, hip]),
    line(random, colour, [x - 22, y + 34], [x, y + 26], [x + 22, y + 34]),
    line(random, colour, [x - 13, foot], [x, hip], [x + 13, foot]),
    fine(line(random, '#3a3a3a', [x - 6, y + 3], [x, y + 7], [x + 6, y + 3])),
  ].join('');
}
