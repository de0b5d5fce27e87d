// How many, as the family reads it. The system's own language may write 1,204 as a fraction.

/** "1,204" */
export function grouped(count: number): string {
  return count.toLocaleString('en-AU');
}

/** "1 photo", "1,204 photos" */
export function counted(count: number, one: string, many = `${one}s`): string {
  return `${grouped(count)} ${count === 1 ? one : many}`;
}
