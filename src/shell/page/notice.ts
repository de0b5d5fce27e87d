/** The system may stay silent on whether it showed one. */
const PATIENCE = 3000;

const live = new Set<Notification>();

/** Settles once the notice shows; `ended` hears whether it was clicked or closed. */
export function showNotice(
  title: string,
  body: string,
  stays: boolean,
  ended: (clicked: boolean) => void,
): Promise<void> {
  const notice = new Notification(title, { body, requireInteraction: stays });
  // The browser forgets one that nobody holds, and its click with it.
  live.add(notice);
  const end = (clicked: boolean): void => {
    if (live.delete(notice)) ended(clicked);
  };
  notice.addEventListener('click', () => end(true));
  notice.addEventListener('close', () => end(false));
  return new Promise((resolve, reject) => {
    notice.addEventListener('show', () => resolve());
    notice.addEventListener('error', () => reject(new Error('The system refused the notice.')));
    setTimeout(resolve, PATIENCE);
  });
}
