// The characters that markup writes by their names or numbers.

/** From U+00A0 on, in their order. */
// prettier-ignore
const LATIN = (
  'nbsp iexcl cent pound curren yen brvbar sect uml copy ordf laquo not shy reg macr deg plusmn sup2 sup3 acute micro ' +
  'para middot cedil sup1 ordm raquo frac14 frac12 frac34 iquest Agrave Aacute Acirc Atilde Auml Aring AElig Ccedil ' +
  'Egrave Eacute Ecirc Euml Igrave Iacute Icirc Iuml ETH Ntilde Ograve Oacute Ocirc Otilde Ouml times Oslash Ugrave ' +
  'Uacute Ucirc Uuml Yacute THORN szlig agrave aacute acirc atilde auml aring aelig ccedil egrave eacute ecirc euml ' +
  'igrave iacute icirc iuml eth ntilde ograve oacute ocirc otilde ouml divide oslash ugrave uacute ucirc uuml yacute ' +
  'thorn yuml'
).split(' ');

const NAMED = new Map([
  ...LATIN.map((name, i) => [name, String.fromCodePoint(0xa0 + i)] as const),
  ...Object.entries({ lt: '<', gt: '>', ndash: '–', mdash: '—', hellip: '…', bull: '•', euro: '€' }),
  ...Object.entries({ lsquo: '‘', rsquo: '’', ldquo: '“', rdquo: '”' }),
]);

/** All but `&amp;`, which the caller decodes last: so nothing is decoded twice. */
export function decodeCharacters(text: string): string {
  return text.replace(/&(?:#(\d{1,7})|#[xX]([\da-fA-F]{1,5})|([A-Za-z]{2,6}\d{0,2}));/g, (whole, ...by) => {
    const [number, hex, name] = by as (string | undefined)[];
    if (name) return NAMED.get(name) ?? whole;
    return character(number ? Number(number) : Number.parseInt(hex!, 16));
  });
}

/** A blank for a number that names no character. */
export function character(code: number): string {
  const isHalf = code >= 0xd800 && code <= 0xdfff;
  return code > 0 && code <= 0x10ffff && !isHalf ? String.fromCodePoint(code) : ' ';
}
