// Cuts a long JSON text into short ones that hold the same records, so that reading the list of a whole childhood never
// holds up the app.

/** Small enough that the text is also thrown away cheaply: with larger ones all takes twice as long. */
const PIECE_BYTES = 64 * 1024;

const [QUOTE, BACKSLASH, COMMA] = [0x22, 0x5c, 0x2c];
const [LIST, LIST_END, OBJECT, OBJECT_END] = [0x5b, 0x5d, 0x7b, 0x7d];

/**
 * Cuts between the elements of the outer list, or of the lists in the outer object; each piece is closed and opened again
 * to be a whole text. What stands beside a list, like the name of an album, is in one piece only. Damage to the text is
 * damage to one of the pieces.
 */
export function* jsonPieces(bytes: Buffer, pieceBytes = PIECE_BYTES): Generator<string, void> {
  let start = 0;
  /** What the piece from `start` on begins with. */
  let opening = '';
  /** How the list that may be cut is opened again and closed; none where `at` is in no such list. */
  let list: { depth: number; opening: string; end: string } | null = null;
  let depth = 0;
  let isOuterObject = false;
  let fieldStart = 0;

  for (let at = 0; at < bytes.length; at++) {
    const byte = bytes[at]!;
    if (byte === QUOTE) at = endOfString(bytes, at);
    else if (byte === LIST || byte === OBJECT) {
      depth++;
      if (depth === 1) {
        isOuterObject = byte === OBJECT;
        fieldStart = at + 1;
      }
      if (byte === LIST && depth === 1) list = { depth, opening: '[', end: ']' };
      else if (byte === LIST && depth === 2 && isOuterObject)
        list = { depth, opening: `{${bytes.toString('utf8', fieldStart, at + 1)}`, end: ']}' };
    } else if (byte === LIST_END || byte === OBJECT_END) {
      if (list?.depth === depth) list = null;
      depth--;
    } else if (byte === COMMA && depth === 1 && isOuterObject) fieldStart = at + 1;
    else if (byte === COMMA && list?.depth === depth && at - start >= pieceBytes) {
      yield opening + bytes.toString('utf8', start, at) + list.end;
      start = at + 1;
      opening = list.opening;
    }
  }
  yield opening + bytes.toString('utf8', start);
}

function endOfString(bytes: Buffer, start: number): number {
  let at = start + 1;
  while (at < bytes.length && bytes[at] !== QUOTE) at += bytes[at] === BACKSLASH ? 2 : 1;
  return at;
}
