// The drawings on the feature cards, each the simplified screen or thing that its card speaks of. Bars stand in for
// text, so nothing invites reading; gold marks the one thing that the claim is about.

import { ownMarkup, type Html } from '../../core/markup';
import { placeholderPhoto } from './placeholder-photo';

const GOLD = '#c9a96e';
const LIGHT = '#e6d3ab';
const PANEL = 'stroke="#2d2f34"';

/** By card number. */
export const drawings: { readonly [n: number]: () => Html } = {
  1: art1,
  2: art2,
  3: art3,
  4: art4,
  5: art5,
  6: art6,
  9: art9,
  10: art10,
  12: art12,
};

/** Two phones in a loop through what they share. */
function art1(): Html {
  const phone = (x: number): string =>
    `<rect x="${x}" y="30" width="88" height="150" rx="15" fill="url(#g1p)" ${PANEL}/>
    <rect x="${x + 10}" y="44" width="68" height="56" rx="8" fill="${GOLD}" opacity=".2"/>
    ${bar(x + 10, 111, 56)}${bar(x + 10, 124, 38, { fill: '#3a3d43' })}
    <rect x="${x + 10}" y="141" width="68" height="26" rx="7" fill="${GOLD}" opacity=".09"/>`;
  return svgArt(
    1,
    `${phone(10)}${phone(202)}
    <path d="M104 84C118 46 182 46 196 84M196 126C182 164 118 164 104 126" stroke="url(#g1a)" stroke-width="2"/>
    ${dot(150, 55.5, 3.4)}${dot(150, 154.5, 3.4)}
    <rect x="126" y="86" width="48" height="38" rx="10" fill="${GOLD}" fill-opacity=".13" stroke="${GOLD}" stroke-opacity=".45"/>
    ${tick(150, 105, 15)}`,
  );
}

/** Moments on one thread, in their order. */
function art2(): Html {
  const row = (y: number, seed: number): string =>
    `<circle cx="34" cy="${y}" r="8" stroke="${GOLD}" stroke-opacity=".4"/>${dot(34, y, 3.4)}
    <rect x="62" y="${y - 22}" width="220" height="44" rx="11" fill="url(#g2p)" ${PANEL}/>
    ${photoTile(seed, 69, y - 15, 44, 30, 6)}
    ${bar(125, y - 10, 118)}${bar(125, y + 4, 76, { fill: '#3a3d43' })}`;
  return svgArt(
    2,
    `<rect x="33" y="4" width="2" height="202" rx="1" fill="url(#g2v)"/>
    ${row(40, 0)}${row(105, 3)}${row(170, 1)}`,
  );
}

/** A calendar, and in front of it a list with its last thing still open. */
function art3(): Html {
  const days = Array.from({ length: 21 }, (_, i) => {
    const [x, y] = [34 + (i % 7) * 22.6, 47 + Math.floor(i / 7) * 17.5];
    const shared = [10, 15, 20].includes(i + 1);
    const chip = `<rect x="${x - 8}" y="${y - 7}" width="16" height="14" rx="5" fill="${GOLD}" fill-opacity=".24" stroke="${GOLD}" stroke-opacity=".4"/>`;
    return shared ? chip + dot(x, y, 2.8) : dot(x, y, 2.2, '#4a4d54');
  });
  const item = (y: number, done: boolean): string =>
    `<rect x="136" y="${y}" width="14" height="14" rx="4.5" fill="${GOLD}" fill-opacity="${done ? 0.16 : 0}" stroke="${GOLD}" stroke-opacity="${done ? 0.5 : 0.28}"/>
    ${done ? tick(143, y + 7, 8) + bar(160, y + 4, 108, { opacity: 0.6 }) : bar(160, y + 4, 74, { fill: '#5c5f66' })}`;
  return svgArt(
    3,
    `<rect x="14" y="4" width="176" height="140" rx="14" fill="url(#g3p)" ${PANEL}/>
    ${bar(28, 16, 58, { fill: GOLD, opacity: 0.6 })}<path d="M28 31.5H176" stroke="#33353b"/>
    ${days.join('')}
    <rect x="122" y="93" width="168" height="114" rx="14" fill="#16181c" stroke="#3a342a"/>
    ${bar(136, 107, 52, { fill: GOLD, opacity: 0.6 })}
    ${item(125, true)}${item(150, true)}${item(175, false)}`,
  );
}

/** A phone with a photo, its caption and the child it belongs to. */
function art4(): Html {
  return svgArt(
    4,
    `<rect x="94" y="5" width="112" height="200" rx="19" fill="url(#g4p)" ${PANEL}/>
    ${bar(138, 11, 24, { height: 4, fill: '#0a0b0c' })}
    ${photoTile(0, 104, 21, 92, 106, 10)}
    <circle cx="119" cy="112" r="9.5" fill="#0a0b0c" opacity=".72"/><path d="M116.3 107.6v8.8l7-4.4z" fill="${LIGHT}"/>
    <circle cx="114.5" cy="145" r="10" fill="${GOLD}" opacity=".16"/>${microphone(114.5, 144, 0.42)}
    ${bar(131, 138, 62)}${bar(131, 149, 40, { fill: '#3a3d43' })}
    <rect x="104" y="161" width="34" height="14" rx="7" fill="${GOLD}" fill-opacity=".24" stroke="${GOLD}" stroke-opacity=".6"/>
    <rect x="143" y="161" width="34" height="14" rx="7" stroke="${GOLD}" stroke-opacity=".26"/>
    <circle cx="150" cy="190.5" r="9" stroke="${GOLD}" stroke-width="1.6"/>${dot(150, 190.5, 5.6, GOLD)}`,
  );
}

/** The sentence in a mail that becomes a day on the calendar. */
function art5(): Html {
  return svgArt(
    5,
    `<rect x="6" y="44" width="142" height="122" rx="11" fill="url(#g5p)" ${PANEL}/>
    <path d="M10 50 77 84 144 50" stroke="${GOLD}" stroke-opacity=".3"/>
    <path d="M18 104a3 3 0 0 1 3-3h13l8 8v26a3 3 0 0 1-3 3H21a3 3 0 0 1-3-3zM34 101v8h8" fill="${GOLD}" fill-opacity=".12" stroke="${GOLD}" stroke-opacity=".4"/>
    ${bar(23, 118, 13, { height: 3, fill: GOLD, opacity: 0.6 })}${bar(23, 126, 9, { height: 3, fill: GOLD, opacity: 0.6 })}
    ${bar(54, 99, 80)}
    <rect x="50" y="112" width="90" height="16" rx="6" fill="${GOLD}" fill-opacity=".16" stroke="${GOLD}" stroke-opacity=".5"/>
    ${bar(56, 117, 76, { fill: GOLD, opacity: 0.9 })}${bar(54, 136, 58, { fill: '#3a3d43' })}
    <path d="M143 121C152 120 156 110 166 108" stroke="url(#g5a)" stroke-width="2"/>${arrowHead(167, 108, -14)}
    <rect x="172" y="18" width="122" height="174" rx="14" fill="url(#g5p)" ${PANEL}/>
    <path d="M172 32a14 14 0 0 1 14-14h94a14 14 0 0 1 14 14v18H172z" fill="${GOLD}" opacity=".17"/>
    ${bar(188, 31, 52, { fill: GOLD, opacity: 0.75 })}
    <text x="233" y="121" text-anchor="middle" font-size="52" fill="${LIGHT}" style="font-family: var(--serif, Georgia, serif)">18</text>
    ${bar(196, 146, 74)}${bar(208, 160, 50, { fill: '#3a3d43' })}`,
  );
}

/** An event on its way to a later hour. */
function art6(): Html {
  const hours = [40, 84, 128, 172].map(
    (y) => `${bar(70, y - 2, 10, { height: 4, fill: '#3a3d43' })}<path d="M88 ${y}.5H230" stroke="#2d2f34"/>`,
  );
  return svgArt(
    6,
    `<rect x="58" y="6" width="184" height="198" rx="14" fill="url(#g6p)" ${PANEL}/>${hours.join('')}
    <rect x="92" y="24" width="112" height="34" rx="8" stroke="${GOLD}" stroke-opacity=".28" stroke-dasharray="4 4"/>
    ${bar(104, 38, 58, { opacity: 0.55 })}
    <path d="M206 42C236 50 236 96 212 117" stroke="url(#g6a)" stroke-width="2"/>${arrowHead(211, 118, 138)}
    <rect x="92" y="124" width="136" height="46" rx="9" fill="#1b1d21"/>
    <rect x="92" y="124" width="136" height="46" rx="9" fill="${GOLD}" fill-opacity=".18" stroke="${GOLD}" stroke-opacity=".7"/>
    ${bar(104, 137, 72, { fill: LIGHT })}${bar(104, 151, 46, { fill: GOLD, opacity: 0.7 })}
    <circle cx="210" cy="147" r="11" fill="${GOLD}" opacity=".24"/>${dot(210, 147, 4.6)}`,
  );
}

/** The year as a ring, with its birthdays, around a cake. */
function art9(): Html {
  const at = (month: number, radius: number): [number, number] => {
    const angle = (month * Math.PI) / 6;
    return [round(150 + radius * Math.sin(angle)), round(105 - radius * Math.cos(angle))];
  };
  const ticks = Array.from({ length: 12 }, (_, i) => `M${at(i, 87).join(' ')}L${at(i, 94).join(' ')}`);
  const [next, first, second] = [at(10, 97), at(1, 97), at(6, 97)];
  const candle = (x: number): string =>
    `<rect x="${x - 2.5}" y="78" width="5" height="22" rx="2" fill="${GOLD}" opacity=".6"/>
    <circle cx="${x}" cy="69" r="9" fill="${GOLD}" opacity=".2"/><ellipse cx="${x}" cy="69" rx="3.2" ry="5.4" fill="${LIGHT}"/>`;
  return svgArt(
    9,
    `<circle cx="150" cy="105" r="97" stroke="${GOLD}" stroke-opacity=".42" stroke-width="1.4"/>
    <circle cx="150" cy="105" r="84" stroke="${GOLD}" stroke-opacity=".14"/>
    <path d="${ticks.join('')}" stroke="${GOLD}" stroke-opacity=".45" stroke-width="1.4" stroke-linecap="round"/>
    <g opacity=".5">${dot(...first, 4)}${dot(...second, 4)}</g>
    <circle cx="${next[0]}" cy="${next[1]}" r="13" fill="${GOLD}" opacity=".24"/>${dot(...next, 6)}
    ${[126, 150, 174].map(candle).join('')}
    <rect x="106" y="100" width="88" height="40" rx="10" fill="${GOLD}" fill-opacity=".16" stroke="${GOLD}" stroke-opacity=".5"/>
    <path d="M106 113q11 13 22 0q11 13 22 0q11 13 22 0q11 13 22 0" stroke="${LIGHT}" stroke-opacity=".8" stroke-width="1.6"/>`,
  );
}

/** Photographs that come out of the cloud as ordinary files. */
function art10(): Html {
  return svgArt(
    10,
    `<g fill="${GOLD}" opacity=".13"><circle cx="46" cy="66" r="24"/><circle cx="78" cy="48" r="34"/>
    <circle cx="114" cy="64" r="25"/><rect x="22" y="60" width="117" height="31" rx="15.5"/></g>
    <path d="M71 58v-6a8 8 0 0 1 16 0v6" stroke="${GOLD}" stroke-width="2.4"/>
    <rect x="66" y="58" width="26" height="20" rx="5" fill="${GOLD}"/>${dot(79, 67.5, 2.6, '#16181c')}
    <path d="M80 99C82 138 106 158 148 154" stroke="url(#g10a)" stroke-width="2"/>${arrowHead(150, 153.8, -6)}
    <rect x="160" y="98" width="132" height="104" rx="13" fill="url(#g10p)" ${PANEL}/>
    <path d="M160 111a13 13 0 0 1 13-13h106a13 13 0 0 1 13 13v10H160z" fill="${GOLD}" opacity=".17"/>
    ${bar(172, 107, 44, { fill: GOLD, opacity: 0.75 })}${dot(280, 110, 2.6, GOLD)}
    ${photoTile(1, 170, 130, 54, 38, 6)}${photoTile(2, 231, 130, 46, 38, 6)}
    ${bar(171, 177, 92)}${bar(171, 188, 60, { fill: '#3a3d43' })}`,
  );
}

/** One voice that reaches a date, a list and a recipe. */
function art12(): Html {
  const row = (y: number, glyph: string, lines: string): string =>
    `<rect x="42" y="${y}" width="216" height="22" rx="11" fill="url(#g12p)" ${PANEL}/>
    <g transform="translate(58 ${y + 11})" stroke="${GOLD}" stroke-width="1.4" stroke-linecap="round" stroke-linejoin="round">${glyph}</g>${lines}`;
  return svgArt(
    12,
    `<path d="M150 92v18M150 99H38a8 8 0 0 0-8 8v38a8 8 0 0 0 8 8h4M150 99h112a8 8 0 0 1 8 8v70a8 8 0 0 1-8 8h-4" stroke="${GOLD}" stroke-opacity=".32"/>
    <circle cx="150" cy="46" r="44" stroke="${GOLD}" stroke-opacity=".14"/><circle cx="150" cy="46" r="32" stroke="${GOLD}" stroke-opacity=".28"/>
    <circle cx="150" cy="46" r="22" fill="${GOLD}" opacity=".18"/>${microphone(150, 45, 1)}
    ${row(110, '<path d="M-5-4h10v9H-5zM-5-1h10M-2.5-6v2M2.5-6v2"/>', bar(76, 118, 58, { fill: GOLD, opacity: 0.85 }) + bar(142, 118, 84))}
    ${row(142, '<path d="M-5 0l3.5 4L5-4"/>', bar(76, 150, 112))}
    ${row(174, '<path d="M-4-5h8v10h-8zM-1.5-2h3M-1.5 1h3"/>', bar(76, 182, 84) + bar(168, 182, 42, { fill: '#3a3d43' }))}`,
  );
}

/** The frame of every drawing. Its gradients carry the card's number: such ids are shared by the whole page. */
function svgArt(n: number, body: string): Html {
  const gradient = (id: string, way: string, stops: readonly (readonly [string, number])[]): string =>
    `<linearGradient id="g${n}${id}" x1="0" y1="0" ${way}>${stops
      .map(([colour, opacity], i) => {
        const at = i / (stops.length - 1);
        return `<stop offset="${at}" stop-color="${colour}" stop-opacity="${opacity}"/>`;
      })
      .join('')}</linearGradient>`;
  const [down, across] = ['x2="0" y2="1"', 'x2="1" y2="0"'];
  return ownMarkup(`<svg viewBox="0 0 300 210" fill="none" aria-hidden="true"><defs>
    ${gradient('p', down, [
      ['#202226', 1],
      ['#131417', 1],
    ])}${gradient('a', across, [
      [GOLD, 0.15],
      [LIGHT, 0.95],
      [GOLD, 0.15],
    ])}${gradient('v', down, [
      [GOLD, 0.9],
      [GOLD, 0.15],
    ])}</defs>${body}</svg>`);
}

/** A line of text. */
function bar(
  x: number,
  y: number,
  width: number,
  { height = 6, fill = '#4a4d54', opacity = 1 }: { height?: number; fill?: string; opacity?: number } = {},
): string {
  return `<rect x="${x}" y="${y}" width="${width}" height="${height}" rx="${height / 2}" fill="${fill}" opacity="${opacity}"/>`;
}

function dot(x: number, y: number, radius: number, fill = LIGHT): string {
  return `<circle cx="${x}" cy="${y}" r="${radius}" fill="${fill}"/>`;
}

/** A check mark of the size `s`, about its middle. */
function tick(x: number, y: number, s: number, stroke = LIGHT): string {
  return `<path d="M${x - s / 2} ${y}l${s * 0.36} ${s * 0.36}L${x + s / 2} ${y - s * 0.36}" stroke="${stroke}" stroke-width="${s / 5}" stroke-linecap="round" stroke-linejoin="round"/>`;
}

function arrowHead(x: number, y: number, degrees: number): string {
  return `<path d="M-7-5 0 0-7 5" transform="translate(${x} ${y}) rotate(${degrees})" stroke="${LIGHT}" stroke-width="2" stroke-linecap="round" stroke-linejoin="round"/>`;
}

function microphone(x: number, y: number, scale: number): string {
  return `<g transform="translate(${x} ${y}) scale(${scale})" stroke="${LIGHT}" stroke-width="2" stroke-linecap="round">
    <rect x="-5.5" y="-14" width="11" height="19" rx="5.5" fill="${LIGHT}" stroke="none"/><path d="M-10.5-1a10.5 10.5 0 0 0 21 0M0 9.5v5M-5 14.5H5"/></g>`;
}

function photoTile(seed: number, x: number, y: number, w: number, h: number, r = 7): string {
  const clip = `phc${_clipSeq++}`;
  const box = `x="${x}" y="${y}" width="${w}" height="${h}"`;
  return `<clipPath id="${clip}"><rect ${box} rx="${r}"/></clipPath>
    <image href="${placeholderPhoto(seed, 900, 675)}" ${box} preserveAspectRatio="xMidYMid slice" clip-path="url(#${clip})"/>
    <rect ${box} rx="${r}" stroke="${GOLD}" stroke-opacity=".22"/>`;
}

/** Never begins anew: two decks may stand in one page. */
let _clipSeq = 1;

function round(value: number): number {
  return Math.round(value * 10) / 10;
}
