/** The whole of an answer from elsewhere. Nobody knows how long it will be: beyond `most` bytes this fails with `tooLarge`. */
export async function readAll(
  answer: AsyncIterable<Uint8Array>,
  most: number,
  tooLarge: string,
  onPiece: (size: number) => void = () => undefined,
): Promise<Buffer> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of answer) {
    size += piece.length;
    if (size > most) throw new Error(tooLarge);
    pieces.push(piece);
    onPiece(size);
  }
  return Buffer.concat(pieces);
}
