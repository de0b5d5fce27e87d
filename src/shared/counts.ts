// How many, as the family reads it: grouped as on the rest of its computer.

/** "1,204", or "1.204" on a German computer. */
export function grouped(count: number): string {
  return count.toLocaleString();
}

/** "1 photo", "1,204 photos" */
export function counted(count: number, one: string, many = `${one}s`): string {
  return `${grouped(count)} ${count === 1 ? one : many}`;
}
