import { html, render } from '../core/markup';

/** The button says what is being done, and can't be pressed meanwhile. */
export async function whileBusy<Answer>(
  button: HTMLButtonElement | null,
  words: string,
  run: () => Promise<Answer>,
): Promise<Answer> {
  const usual = html`${button?.textContent}`;
  const show = (isBusy: boolean): void => {
    if (!button) return;
    button.disabled = isBusy;
    render(button, isBusy ? html`<span class="spinner"></span> ${words}` : usual);
  };
  show(true);
  try {
    return await run();
  } finally {
    show(false);
  }
}
