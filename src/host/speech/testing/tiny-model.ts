// A voice model of two kilobytes in the form of a real one. Whatever it hears, it answers the same words: it proves that
// the recogniser loads, takes sound and gives text, not that it understands speech.

export const HEARD = 'Anna took her first steps';

const WORDS = ['Anna', ' took', ' her', ' first', ' steps'];
/** The ids of the words begin at 0; these follow them. */
const [START, END, OTHER] = [WORDS.length, WORDS.length + 1, WORDS.length + 2];
const SIZE = WORDS.length + 3;
const [FLOAT, INT64] = [1, 7];

export interface TinyModel {
  encoder: Buffer;
  decoder: Buffer;
  tokens: Buffer;
}

export function tinyModel(): TinyModel {
  const lines = [...WORDS, '<start>', '<end>', '<other>'].map(
    (word, id) => `${Buffer.from(word).toString('base64')} ${id}\n`,
  );
  return { encoder: encoder(), decoder: decoder(), tokens: Buffer.from(lines.join('')) };
}

function encoder(): Buffer {
  const settings = {
    n_mels: 80,
    n_text_layer: 1,
    n_text_ctx: 64,
    n_text_state: 4,
    n_vocab: SIZE,
    sot: START,
    eot: END,
    blank_id: OTHER,
    translate: OTHER,
    transcribe: OTHER,
    is_multilingual: 0,
    no_timestamps: OTHER,
    no_speech: OTHER,
    sot_sequence: START,
  };
  return model(
    [node('Identity', ['sound'], ['n_layer_cross_k']), node('Identity', ['sound'], ['n_layer_cross_v'])],
    [constant('sound', [1, 1, 1, 4], [0, 0, 0, 0])],
    [value('mel', FLOAT, 3)],
    [value('n_layer_cross_k', FLOAT, 4), value('n_layer_cross_v', FLOAT, 4)],
    settings,
  );
}

/** Which word comes next depends on nothing but how many came before. */
function decoder(): Buffer {
  const rows = Array.from({ length: 64 }, (_, at) => {
    // The recogniser asks at 0, 2, 3, 4 …: it opens with two signs of its own.
    const word = Math.max(0, at - 1);
    const next = word < WORDS.length ? word : END;
    return Array.from({ length: SIZE }, (_, id) => (id === next ? 1 : 0));
  });
  const caches = ['self_k_cache', 'self_v_cache'];
  return model(
    [
      node('Gather', ['table', 'offset'], ['row']),
      node('Unsqueeze', ['row', 'first'], ['logits']),
      ...caches.map((name) => node('Identity', [`in_n_layer_${name}`], [`out_n_layer_${name}`])),
    ],
    [constant('table', [64, SIZE], rows.flat()), constant('first', [1], [0], INT64)],
    [
      value('tokens', INT64, 2),
      ...caches.map((name) => value(`in_n_layer_${name}`, FLOAT, 4)),
      value('n_layer_cross_k', FLOAT, 4),
      value('n_layer_cross_v', FLOAT, 4),
      value('offset', INT64, 1),
    ],
    [value('logits', FLOAT, 3), ...caches.map((name) => value(`out_n_layer_${name}`, FLOAT, 4))],
    {},
  );
}

function model(
  nodes: Buffer[],
  constants: Buffer[],
  inputs: Buffer[],
  outputs: Buffer[],
  settings: Record<string, number>,
): Buffer {
  const graph = [
    ...nodes.map((each) => field(1, each)),
    field(2, 'tiny'),
    ...constants.map((each) => field(5, each)),
    ...inputs.map((each) => field(11, each)),
    ...outputs.map((each) => field(12, each)),
  ];
  return Buffer.concat([
    field(1, 8),
    field(7, Buffer.concat(graph)),
    field(8, field(2, 13)),
    ...Object.entries(settings).map(([key, setting]) =>
      field(14, Buffer.concat([field(1, key), field(2, String(setting))])),
    ),
  ]);
}

function node(operation: string, inputs: string[], outputs: string[]): Buffer {
  return Buffer.concat([
    ...inputs.map((name) => field(1, name)),
    ...outputs.map((name) => field(2, name)),
    field(4, operation),
  ]);
}

function constant(name: string, shape: number[], numbers: number[], type = FLOAT): Buffer {
  const bytes = type === FLOAT ? Float32Array.from(numbers) : BigInt64Array.from(numbers.map(BigInt));
  return Buffer.concat([
    ...shape.map((length) => field(1, length)),
    field(2, type),
    field(8, name),
    field(9, Buffer.from(bytes.buffer)),
  ]);
}

/** A tensor that comes from outside; every length in it is free. */
function value(name: string, type: number, dimensions: number): Buffer {
  const lengths = Array.from({ length: dimensions }, (_, i) => field(1, field(2, `${name}_${i}`)));
  const tensor = Buffer.concat([field(1, type), field(2, Buffer.concat(lengths))]);
  return Buffer.concat([field(1, name), field(2, field(1, tensor))]);
}

/** One field of a protocol buffer. */
function field(id: number, content: number | string | Buffer): Buffer {
  if (typeof content === 'number') return Buffer.concat([varint(id << 3), varint(content)]);
  const bytes = Buffer.from(content);
  return Buffer.concat([varint((id << 3) | 2), varint(bytes.length), bytes]);
}

function varint(number: number): Buffer {
  const bytes: number[] = [];
  for (; number > 127; number = Math.floor(number / 128)) bytes.push((number & 127) | 128);
  return Buffer.from([...bytes, number]);
}
