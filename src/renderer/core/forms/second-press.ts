// Buttons that do something grave take two presses: the first says on the button what the second will do.

const WAITS_MS = 8000;
/** A double click is one press to whoever makes it, and must not pass a warning that nobody has read. */
const READ_MS = 500;

interface Armed {
  at: number;
  disarm: () => void;
}

const armed = new WeakMap<HTMLElement, Armed>();

export interface Warning {
  /** What the button says while it waits for the second press. */
  label: string;
  /** More that shows meanwhile, and what takes it away again. */
  onArm?: () => void;
  onDisarm?: () => void;
}

/**
 * Answers whether this press is the second one, and the deed may be done. The button falls back by itself after eight
 * seconds, and before this answers true.
 */
export function isSecondPress(button: HTMLElement, { label, onArm, onDisarm }: Warning): boolean {
  const first = armed.get(button);
  if (first) {
    if (Date.now() - first.at < READ_MS) return false;
    first.disarm();
    return true;
  }
  const usual = button.textContent;
  const disarm = (): void => {
    clearTimeout(timer);
    armed.delete(button);
    button.classList.remove('armed');
    button.textContent = usual;
    onDisarm?.();
  };
  const timer = setTimeout(disarm, WAITS_MS);
  armed.set(button, { at: Date.now(), disarm });
  button.classList.add('armed');
  button.textContent = label;
  onArm?.();
  return false;
}
