// Long work on the page goes in slices, so that it draws and answers between them. What is looked at in slices can change
// meanwhile: whoever hands something out looks at it once more then.

/** Milliseconds after which the page gets a turn; whoever types doesn't notice. */
const SPELL = 12;
const SLICE = 500;

let lastTurn = 0;
let line = Promise.resolve();

/** Lets the page have a turn, if it hasn't had one for a while, and another one between any two that wait for this. */
export async function breathe(): Promise<void> {
  if (performance.now() - lastTurn < SPELL) return;
  await (line = line.then(turn));
  lastTurn = performance.now();
}

function turn(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve));
}

/** As `flatMap` does it, a few hundred at a time. */
export async function inSlices<T, Answer>(
  list: readonly T[],
  run: (each: T) => Answer | readonly Answer[],
): Promise<Answer[]> {
  const all = [...list];
  const answers: Answer[] = [];
  for (let from = 0; from < all.length; from += SLICE) {
    if (from) await breathe();
    for (const answer of all.slice(from, from + SLICE).flatMap(run)) answers.push(answer);
  }
  return answers;
}

/** A document as JSON, in parts: its long lists take the page too long in one piece. */
export async function jsonInSlices(document: object, take: (part: string) => void): Promise<void> {
  let before = '{';
  for (const [name, member] of Object.entries(document) as [string, unknown][]) {
    if (member === undefined) continue;
    await breathe();
    take(`${before}${JSON.stringify(name)}:`);
    before = ',';
    if (Array.isArray(member) && member.length > SLICE) await listInSlices(member, take);
    else take(JSON.stringify(member));
  }
  take(before === '{' ? '{}' : '}');
}

/** The same as bytes, which cross to the host as they are. */
export async function bytesInSlices(document: object): Promise<Uint8Array> {
  const encoder = new TextEncoder();
  const parts: Uint8Array[] = [];
  await jsonInSlices(document, (part) => parts.push(encoder.encode(part)));
  const bytes = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
  let at = 0;
  for (const part of parts) {
    await breathe();
    bytes.set(part, at);
    at += part.length;
  }
  return bytes;
}

async function listInSlices(list: readonly unknown[], take: (part: string) => void): Promise<void> {
  for (let from = 0; from < list.length; from += SLICE) {
    await breathe();
    take((from ? ',' : '[') + JSON.stringify(list.slice(from, from + SLICE)).slice(1, -1));
  }
  take(']');
}
