/** Opens the system's own dialog for files. */
export function chooseFiles(accept: string, multiple: boolean): Promise<FileList | null> {
  const input = Object.assign(document.createElement('input'), { type: 'file', accept, multiple });
  // Nothing else holds it while the dialog is open.
  Object.assign(globalThis, { chooser: input });
  return new Promise((resolve) => {
    input.addEventListener('change', () => resolve(input.files));
    input.addEventListener('cancel', () => resolve(null));
    input.click();
  });
}
