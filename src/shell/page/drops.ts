/**
 * Files that a person drops on the page carry no place on disk. The drop is held back for the moment in which the host
 * finds it, then happens again with `file.path` in place.
 */
export function placeDroppedFiles(pathsOf: (files: File[]) => Promise<string[]>): void {
  const take = async (event: DragEvent, files: File[]): Promise<void> => {
    const { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey } = event;
    const target = event.composedPath()[0]!;
    const paths = await pathsOf(files).catch(() => []);
    const dataTransfer = new DataTransfer();
    files.forEach((file, at) => {
      Object.defineProperty(file, 'path', { value: paths[at] ?? '' });
      dataTransfer.items.add(file);
    });
    // The page may have drawn that place anew in the meantime.
    const isGone = target instanceof Element && !target.isConnected;
    const now = isGone ? (document.elementFromPoint(clientX, clientY) ?? document.body) : target;
    const keys = { ctrlKey, shiftKey, altKey, metaKey };
    const place = { clientX, clientY, screenX, screenY };
    const usual = { bubbles: true, cancelable: true, composed: true };
    now.dispatchEvent(new DragEvent('drop', { ...usual, ...place, ...keys, dataTransfer }));
  };

  addEventListener(
    'drop',
    (event) => {
      const files = [...(event.dataTransfer?.files ?? [])];
      if (!event.isTrusted || !files.length) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      void take(event, files);
    },
    true,
  );
}
