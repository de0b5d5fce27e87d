/** Runs it for each, a few at a time: while one crosses over to the page, the host works on the next. */
export async function fewAtOnce<T, Answer>(
  all: readonly T[],
  run: (each: T, at: number) => Promise<Answer>,
): Promise<Answer[]> {
  const answers: Answer[] = [];
  let next = 0;
  const worker = async (): Promise<void> => {
    while (next < all.length) {
      const at = next++;
      answers[at] = await run(all[at]!, at);
    }
  };
  await Promise.all(Array.from({ length: 6 }, worker));
  return answers;
}
