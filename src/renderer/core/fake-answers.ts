// A parent who answers the app's questions in a test as soon as they come up.

import { onTestFinished } from 'vitest';

/** True presses the button that does it, false the other, null clicks beside. What is only told is heard by `told`. */
export function answerQuestions(
  answer: (question: string) => unknown,
  told: (words: string) => unknown = answer,
): void {
  const look = (): void => {
    for (const question of document.querySelectorAll('.show .question:not([data-heard])')) {
      question.setAttribute('data-heard', '');
      const veil = question.closest<HTMLElement>('.show')!;
      const words = wordsOf(question);
      if (!veil.querySelector('[data-no]')) {
        told(words);
        veil.click();
        continue;
      }
      const said = answer(words);
      (said === null ? veil : veil.querySelector<HTMLElement>(said ? '[data-ok]' : '[data-no]')!).click();
    }
  };
  const observer = new MutationObserver(look);
  observer.observe(document.body, { childList: true, subtree: true });
  onTestFinished(() => observer.disconnect());
}

function wordsOf(question: Element): string {
  return [...question.childNodes].map((node) => (node.nodeName === 'BR' ? '\n' : node.textContent)).join('');
}
