// Whether an e-mail may want something of the family that no reader of dates understands: a day in another language, a
// temperature, a question.

/** For one word: a logo as text may be a word without end. */
const ADDRESS = /.(?::\/\/|@).|\bwww\../i;
const COPYRIGHT = /^.*(?:©|&copy;).*$/gim;
const PLEASE =
  /(?<!\p{L})(?:please|kindly|bitte|s['’]il (?:vous|te) pla[iî]t|svp|veuillez|merci de|por favor|rogamos|per favore|si prega|alstublieft|graag)(?!\p{L})/iu;

/** A number, a question or a request. Links and the line of the copyright hold numbers that nobody needs. */
export function mayWantSomething(text: string): boolean {
  const words = text.replace(/\S+/g, (word) => (ADDRESS.test(word) ? ' ' : word)).replace(COPYRIGHT, ' ');
  return /[\p{Nd}?？]/u.test(words) || PLEASE.test(words);
}
