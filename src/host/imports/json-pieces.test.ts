import { expect, test } from 'vitest';
import { jsonPieces } from './json-pieces';

function piecesOf(text: string, size: number): unknown[] {
  return Array.from(jsonPieces(Buffer.from(text), size), (piece) => JSON.parse(piece) as unknown);
}

test('the pieces of a long text hold the same records', () => {
  const photos = [{ uri: 'a,]"\\', in: [1, [2, { b: 3 }]] }, 'é, "[{', '\\', [4, 5], null, {}, 6];
  for (const size of [0, 9, 30, 1e6]) {
    const lists = piecesOf(JSON.stringify(photos, null, 1), size) as unknown[][];
    expect(lists.flat(1)).toEqual(photos);
    expect(lists.length > 1).toBe(size < 1e6);

    const album = {
      name: 'Summer, 2019',
      'photos": [': photos,
      cover: { uri: 'x', of: [1, 2] },
      videos: photos,
    };
    const joined: Record<string, unknown> = {};
    for (const piece of piecesOf(JSON.stringify(album), size))
      for (const [key, value] of Object.entries(piece as object))
        joined[key] = Array.isArray(value)
          ? [...((joined[key] as unknown[]) ?? []), ...(value as unknown[])]
          : value;
    expect(joined).toEqual(album);
  }
});

test('damage is still damage when the text is cut', () => {
  const broken = [
    '[1,2,3',
    '[1,2,3}',
    '[1,2],[3,4]',
    '[1,,2]',
    '{"a":[1,2],"b":[3,4]',
    '{"a":[1,2]]}',
    '[1,"2,3]',
    '',
  ];
  for (const text of broken) expect(() => piecesOf(text, 1), text).toThrow(SyntaxError);
});
